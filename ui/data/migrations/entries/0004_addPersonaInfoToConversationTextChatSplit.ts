/**
 * Adds nullable persona details to chat splits; earlier rows read NULL.
 */
export default `
ALTER TABLE conversationTextChatSplits ADD personaInfo TEXT;
`
