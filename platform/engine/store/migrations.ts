import type { DatabaseSync } from 'node:sqlite'

/**
 * Programs that know so many steps can work with a file that has had all of them. A step that they couldn't bear raises it to
 * its own number.
 */
export const neededSteps = 7

/** Step n brings a file of version n to version n + 1. Steps that were released are never changed. */
export const migrations: readonly ((db: DatabaseSync) => void)[] = [
  (db) =>
    db.exec(`
      CREATE TABLE session (
        id TEXT PRIMARY KEY,
        parent_id TEXT REFERENCES session ON DELETE CASCADE,
        title TEXT NOT NULL,
        agent TEXT NOT NULL,
        provider_id TEXT,
        model_id TEXT,
        directory TEXT NOT NULL,
        metadata TEXT NOT NULL,
        state TEXT NOT NULL DEFAULT 'idle' CHECK (state IN ('idle', 'running')),
        revert TEXT,
        created INTEGER NOT NULL,
        updated INTEGER NOT NULL
      ) STRICT;
      CREATE INDEX session_parent ON session (parent_id, updated);

      CREATE TABLE message (
        id TEXT PRIMARY KEY,
        session_id TEXT NOT NULL REFERENCES session ON DELETE CASCADE,
        seq INTEGER NOT NULL,
        type TEXT NOT NULL,
        data TEXT NOT NULL,
        created INTEGER NOT NULL,
        UNIQUE (session_id, seq)
      ) STRICT;

      CREATE TABLE part (
        message_id TEXT NOT NULL REFERENCES message ON DELETE CASCADE,
        idx INTEGER NOT NULL,
        data TEXT NOT NULL,
        PRIMARY KEY (message_id, idx)
      ) STRICT;

      CREATE TABLE inbox (
        id TEXT PRIMARY KEY,
        session_id TEXT NOT NULL REFERENCES session ON DELETE CASCADE,
        type TEXT NOT NULL,
        data TEXT NOT NULL,
        resume INTEGER NOT NULL
      ) STRICT;
      CREATE INDEX inbox_session ON inbox (session_id, id);

      CREATE TABLE shell (
        id TEXT PRIMARY KEY,
        session_id TEXT NOT NULL,
        background INTEGER NOT NULL,
        pid INTEGER,
        started INTEGER,
        data TEXT NOT NULL
      ) STRICT;

      CREATE TABLE permission_rule (
        id TEXT PRIMARY KEY,
        action TEXT NOT NULL,
        resource TEXT NOT NULL,
        created INTEGER NOT NULL,
        UNIQUE (action, resource)
      ) STRICT;

      CREATE TABLE blob (hash TEXT PRIMARY KEY, data BLOB NOT NULL) STRICT;

      CREATE TABLE file_change (
        session_id TEXT NOT NULL REFERENCES session ON DELETE CASCADE,
        message_id TEXT NOT NULL REFERENCES message ON DELETE CASCADE,
        path TEXT NOT NULL,
        before TEXT REFERENCES blob,
        after TEXT,
        mode INTEGER,
        PRIMARY KEY (message_id, path)
      ) STRICT;
      CREATE INDEX file_change_session ON file_change (session_id);
      CREATE INDEX file_change_before ON file_change (before);

      CREATE TABLE plugin_storage (
        plugin_id TEXT NOT NULL,
        key TEXT NOT NULL,
        value TEXT NOT NULL,
        PRIMARY KEY (plugin_id, key)
      ) STRICT;
    `),
  // A turn may change a file more than once, with a person's work between.
  (db) =>
    db.exec(`
      CREATE TABLE file_edit (
        id INTEGER PRIMARY KEY,
        session_id TEXT NOT NULL REFERENCES session ON DELETE CASCADE,
        message_id TEXT NOT NULL REFERENCES message ON DELETE CASCADE,
        path TEXT NOT NULL,
        before TEXT REFERENCES blob,
        after TEXT,
        mode INTEGER
      ) STRICT;
      INSERT INTO file_edit (session_id, message_id, path, before, after, mode)
        SELECT session_id, message_id, path, before, after, mode FROM file_change ORDER BY rowid;
      DROP TABLE file_change;
      ALTER TABLE file_edit RENAME TO file_change;
      CREATE INDEX file_change_session ON file_change (session_id);
      CREATE INDEX file_change_message ON file_change (message_id, path);
      CREATE INDEX file_change_before ON file_change (before);
      CREATE INDEX file_change_after ON file_change (after);
    `),
  // Of an old change only the file's name is kept, for whoever wants it taken back.
  (db) => db.exec('ALTER TABLE file_change ADD COLUMN forgotten INTEGER NOT NULL DEFAULT 0'),
  // Hosts find their sessions by what they noted in them.
  (db) => {
    db.exec(`
      CREATE TABLE session_metadata (
        session_id TEXT NOT NULL REFERENCES session ON DELETE CASCADE,
        key TEXT NOT NULL,
        value TEXT NOT NULL,
        PRIMARY KEY (key, value, session_id)
      ) STRICT, WITHOUT ROWID;
      CREATE INDEX session_metadata_session ON session_metadata (session_id);
    `)
    const note = db.prepare('INSERT INTO session_metadata VALUES (?, ?, ?)')
    for (const { id, metadata } of db.prepare('SELECT id, metadata FROM session').all()) {
      for (const [key, value] of Object.entries(JSON.parse(String(metadata)))) {
        note.run(String(id), key, JSON.stringify(value))
      }
    }
  },
  // Every prompt passes through the inbox, and each index of it would be written anew.
  (db) =>
    db.exec(`
      CREATE TABLE inbox_entry (
        session_id TEXT NOT NULL REFERENCES session ON DELETE CASCADE,
        id TEXT NOT NULL,
        type TEXT NOT NULL,
        data TEXT NOT NULL,
        resume INTEGER NOT NULL,
        PRIMARY KEY (session_id, id)
      ) STRICT, WITHOUT ROWID;
      INSERT INTO inbox_entry (session_id, id, type, data, resume) SELECT session_id, id, type, data, resume FROM inbox;
      DROP TABLE inbox;
      ALTER TABLE inbox_entry RENAME TO inbox;
    `),
  (db) =>
    db.exec(`
      CREATE TABLE accepted (id TEXT PRIMARY KEY, prompt TEXT, file TEXT) STRICT, WITHOUT ROWID;
      -- It meant something that was cut off and can be done again.
      UPDATE session SET revert = NULL;
    `),
  // What an agent's command may not have done itself is noted, but not led back.
  (db) => db.exec('ALTER TABLE file_change ADD COLUMN stays INTEGER NOT NULL DEFAULT 0'),
  // Ids tell which of two changes came first, so none is given twice.
  (db) =>
    db.exec(`
      CREATE TABLE file_edit (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        session_id TEXT NOT NULL REFERENCES session ON DELETE CASCADE,
        message_id TEXT NOT NULL REFERENCES message ON DELETE CASCADE,
        path TEXT NOT NULL,
        before TEXT REFERENCES blob,
        after TEXT,
        mode INTEGER,
        forgotten INTEGER NOT NULL DEFAULT 0,
        stays INTEGER NOT NULL DEFAULT 0
      ) STRICT;
      INSERT INTO file_edit (id, session_id, message_id, path, before, after, mode, forgotten, stays)
        SELECT id, session_id, message_id, path, before, after, mode, forgotten, stays FROM file_change;
      DROP TABLE file_change;
      ALTER TABLE file_edit RENAME TO file_change;
      CREATE INDEX file_change_session ON file_change (session_id);
      CREATE INDEX file_change_message ON file_change (message_id, path);
      CREATE INDEX file_change_before ON file_change (before);
      CREATE INDEX file_change_after ON file_change (after);
    `),
  // A command notes what it hasn't named only at its end. The order of changes is that in which they have begun.
  (db) => db.exec('ALTER TABLE file_change ADD COLUMN begun INTEGER'),
]
