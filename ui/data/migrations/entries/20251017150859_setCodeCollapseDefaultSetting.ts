/**
 * Adds "codeCollapse" to the stored rendering modules, so '["a"]' becomes '["a","codeCollapse"]'.
 * Blank, null and '[]' rows are deleted first, since appending to '[]' would give the invalid
 * '[,"codeCollapse"]'. The instr test keeps a second run from adding it twice.
 */
export default `
DELETE FROM settings WHERE key = 'message.renderingModules' AND trim(coalesce(value, '')) IN ('', 'null', '[]');
--> statement-breakpoint
UPDATE settings
SET value = CASE
  WHEN trim(value) LIKE '%]' THEN substr(trim(value), 1, length(trim(value)) - 1) || ',"codeCollapse"]'
  ELSE '["codeCollapse"]'
END
WHERE key = 'message.renderingModules' AND instr(value, '"codeCollapse"') = 0;
`
