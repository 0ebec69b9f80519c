/** What was typed and not sent, by split, while another conversation is shown. */
export const leftDrafts = new Map<string, string>()
