/**
 * Adds a nullable visibility to messages, so rows stored earlier read NULL.
 */
export default `
ALTER TABLE conversationTextMessages ADD visibility TEXT;
`
