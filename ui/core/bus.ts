import { SYMBOLS } from './symbols.ts'

/**
 * The keys of the event bus: `useEventBus(BUS_MESSAGES.CONVERSATION_UPDATED)` sends and listens.
 * Inside a component the listener ends with the component; elsewhere `on` answers its stop function.
 */
export const { BUS_MESSAGES } = SYMBOLS
