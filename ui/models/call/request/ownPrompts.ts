/** Asks for the rest of half a reply. */
export const GO_ON = 'Go on exactly where you stopped, without repeating anything.'
/** Stands before a reply that the user has not asked for. */
export const OPENING = '[The conversation goes on with your message.]'
/** Tells the next member of a crew to speak. */
export const CREW_GOES_ON = 'Continue from the prior assistant reply for task progress only.'
/** Introduces pictures that a tool has sent. */
export const TOOL_PICTURES = '[Here is what the tool has sent.]'

const MESSAGE_OF = '[The conversation goes on with the message of '
/** Stands before a reply that another persona has written. */
export const openingOf = (name: string): string => `${MESSAGE_OF}${name}.]`

/** Whether the program wrote a text in the user's name. Such a text means nothing without the message before it. */
export function isOwnPrompt(text: string): boolean {
  // A prompt of the user's may end with the name of who answers it.
  return text.startsWith(MESSAGE_OF) || [GO_ON, OPENING, CREW_GOES_ON, TOOL_PICTURES].some(own => text.includes(own))
}
