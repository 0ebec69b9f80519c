/**
 * Adds a nullable last-use time; prompts stored earlier read NULL.
 */
export default `
ALTER TABLE promptsLibraryPrompts ADD lastUsedAt TEXT;
`
