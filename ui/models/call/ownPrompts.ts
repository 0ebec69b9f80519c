/** Half a reply is to become a whole one. */
export const GO_ON = 'Go on exactly where you stopped, without repeating anything.'
/** Nobody has asked for the reply that follows. */
export const OPENING = '[The conversation goes on with your message.]'
/** Another member of a crew is to speak. */
export const CREW_GOES_ON = 'Continue from the prior assistant reply for task progress only.'
/** Stands with pictures that a tool has answered. */
export const TOOL_PICTURES = '[Here is what the tool has sent.]'

/** What the program writes in the user's name. It says nothing without what stands before it. */
export const isOwnPrompt = (text: string): boolean => [GO_ON, OPENING, CREW_GOES_ON, TOOL_PICTURES].some(own => text.includes(own))
