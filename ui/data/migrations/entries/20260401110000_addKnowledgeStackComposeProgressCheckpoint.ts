/**
 * Adds a nullable checkpoint page; progress rows stored earlier read NULL.
 */
export default `
ALTER TABLE knowledgeStackComposeProgress ADD checkpointPage INTEGER;
`
