/**
 * Adds nullable ignore rules to knowledge stack folders; earlier folders read NULL.
 */
export default `
ALTER TABLE knowledgeStackFolders ADD ignoreRules TEXT;
`
