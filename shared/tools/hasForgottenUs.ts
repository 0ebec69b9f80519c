import { StreamableHTTPError } from '@modelcontextprotocol/sdk/client/streamableHttp.js'

/** The tool server did nothing: it was started anew, or the computer has slept for longer than it keeps a session. */
export const hasForgottenUs = (error: unknown): boolean => error instanceof StreamableHTTPError && [400, 404].includes(error.code ?? 0)
