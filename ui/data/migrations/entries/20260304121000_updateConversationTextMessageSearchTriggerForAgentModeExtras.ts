/**
 * Replaces the two triggers that copy message text into the search table. Array content gives its
 * 'text' parts joined by a space, so parts "Hi" and "there" give "Hi there"; other content gives
 * its text field. NULLIF turns an empty result into NULL, so COALESCE moves on to an agent
 * message's 'assistant_output' events, joined without a space: "Hel" and "lo" give "Hello". With
 * neither, the content is NULL. Both triggers must keep the same expression, or editing a message
 * would index it differently from inserting it. Malformed JSON in content raises an error and
 * aborts the write.
 */
export default `
DROP TRIGGER IF EXISTS after_insert_messages;

CREATE TRIGGER after_insert_messages
AFTER INSERT ON conversationTextMessages
FOR EACH ROW
BEGIN
  INSERT INTO search (entity, entityId, content, extras)
  VALUES (
    'conversationTextMessages',
    NEW.id,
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
            SELECT group_concat(json_extract(value, '$.content'), '')
            FROM json_each(COALESCE(json_extract(NEW.extras, '$.agentModeData.turnEvents'), '[]'))
            WHERE json_extract(value, '$.type') = 'assistant_output'
          )
          ELSE NULL
        END,
        ''
      )
    ),
    json_object('chatSplitId', NEW.chatSplitId)
  );
END;

DROP TRIGGER IF EXISTS after_update_messages;

CREATE TRIGGER after_update_messages
AFTER UPDATE ON conversationTextMessages
FOR EACH ROW
BEGIN
  UPDATE search
  SET content = COALESCE(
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
          SELECT group_concat(json_extract(value, '$.content'), '')
          FROM json_each(COALESCE(json_extract(NEW.extras, '$.agentModeData.turnEvents'), '[]'))
          WHERE json_extract(value, '$.type') = 'assistant_output'
        )
        ELSE NULL
      END,
      ''
    )
  )
  WHERE entityId = NEW.id;
END;
`
