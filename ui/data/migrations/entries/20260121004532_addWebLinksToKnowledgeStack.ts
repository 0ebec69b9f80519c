/**
 * Adds nullable web links to knowledge stacks; earlier stacks read NULL.
 */
export default `
ALTER TABLE knowledgeStacks ADD webLinks TEXT;
`
