import { collectErrorMessageChain } from '../conversations/errorKinds.ts'

/** The messages of an error and of all its causes, in lower case. */
export const collectErrorMessages = (error: unknown): string => collectErrorMessageChain(error).join(' ')
