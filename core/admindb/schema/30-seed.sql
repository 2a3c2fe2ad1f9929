-- The folders that every fileset's content tree hangs in: walks down the tree start at 99, and the
-- root folders of Windows driver filesets lie below 141.
INSERT INTO admin.folder (id, parent_id, name) VALUES (99, NULL, ''), (141, 99, 'Drivers');
