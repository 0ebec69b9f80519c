/** The text of a message, or what an agent said in it. */
const content = `
  COALESCE(
    NULLIF(
      CASE
        WHEN json_type(NEW.content, '$') = 'array' THEN (
          SELECT group_concat(json_extract(value, '$.text'), ' ')
          FROM json_each(NEW.content)
          WHERE json_extract(value, '$.type') = 'text'
        )
        ELSE json_extract(NEW.content, '$.text')
      END,
      ''
    ),
    NULLIF(
      CASE
        WHEN json_extract(NEW.extras, '$.agentModeData.messageType') = 'agent' THEN (
          SELECT group_concat(json_extract(value, '$.content'), ' ')
          FROM json_each(COALESCE(json_extract(NEW.extras, '$.agentModeData.turnEvents'), '[]'))
          WHERE json_extract(value, '$.type') = 'assistant_output'
        )
      END,
      ''
    )
  )`

export const unknownSearchRows = 'search WHERE rowid > (SELECT coalesce(max(id), 0) FROM searchRows)'

/** A full-text table has no index on ids, so `searchRows` knows the row of each message; without it one changed message costs over 100 ms among 50,000. */
export const searchRowStatements: readonly string[] = [
  `CREATE TABLE IF NOT EXISTS searchRows (id INTEGER PRIMARY KEY, entityId TEXT NOT NULL UNIQUE)`,
  `INSERT INTO searchRows (id, entityId)
    SELECT max(rowid), entityId FROM ${unknownSearchRows} GROUP BY entityId
    ON CONFLICT (entityId) DO UPDATE SET id = excluded.id`,
]

/** Keep the full-text rows of messages up to date. */
export const searchTriggers: readonly string[] = [
  `CREATE TRIGGER after_delete_messages AFTER DELETE ON conversationTextMessages BEGIN
    DELETE FROM search WHERE rowid = (SELECT id FROM searchRows WHERE entityId = OLD.id);
    DELETE FROM searchRows WHERE entityId = OLD.id;
  END`,
  `CREATE TRIGGER after_insert_messages AFTER INSERT ON conversationTextMessages BEGIN
    INSERT INTO searchRows (entityId) SELECT NEW.id WHERE NOT EXISTS (SELECT 1 FROM searchRows WHERE entityId = NEW.id);
    DELETE FROM search WHERE rowid = (SELECT id FROM searchRows WHERE entityId = NEW.id);
    INSERT INTO search (rowid, entity, entityId, content, extras)
      SELECT id, 'conversationTextMessages', NEW.id, ${content}, json_object('chatSplitId', NEW.chatSplitId)
      FROM searchRows WHERE entityId = NEW.id;
  END`,
  `CREATE TRIGGER after_update_messages AFTER UPDATE OF content, extras ON conversationTextMessages BEGIN
    UPDATE search SET content = ${content} WHERE rowid = (SELECT id FROM searchRows WHERE entityId = NEW.id);
  END`,
]

/** For a file that had no trigger for deleted messages until now: their texts are still in it. */
export const forgetDeletedTexts: readonly string[] = [
  `DELETE FROM search WHERE entity = 'conversationTextMessages'
    AND (rowid NOT IN (SELECT id FROM searchRows) OR entityId NOT IN (SELECT id FROM conversationTextMessages))`,
  `DELETE FROM searchRows WHERE id NOT IN (SELECT rowid FROM search)`,
]
