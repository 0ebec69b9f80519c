import { StreamableHTTPError } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { ErrorCode, McpError } from '@modelcontextprotocol/sdk/types.js'

const NO_SERVER = 'There is no tool server at this address'

/** The client has waited too long. Servers use the same number for errors of their own. */
export function isTimeout(error: unknown): error is McpError {
  return error instanceof McpError && error.code === ErrorCode.RequestTimeout && /timed? ?out/i.test(error.message)
}

/** What an answer says, plainly or within JSON; nothing when it is a web page. */
function wordsOf(answer: string): string {
  if (answer.startsWith('<'))
    return ''
  try {
    const { error, message } = JSON.parse(answer) as { error?: string | { message?: string }, message?: string }
    return [message, typeof error === 'object' ? error.message : error].find(words => typeof words === 'string') ?? answer
  }
  catch {
    return answer
  }
}

/** What to check if the server's answer does not follow the protocol. */
function explainAnswer({ code = 0, message }: StreamableHTTPError): string | undefined {
  if (message.includes('Unexpected content type'))
    return NO_SERVER
  const answer = /Error POSTing to endpoint:(.*)$/s.exec(message)?.[1]?.trim()
  if (answer === undefined)
    return undefined
  const words = wordsOf(answer)
  if (code === 401 || code === 403)
    return `The server refuses access. Check its key${words && `: ${words}`}`
  if (code === 429 || code >= 500)
    return words || 'The server cannot answer now. Try again in a while.'
  return code === 404 || code === 405 ? NO_SERVER : words || NO_SERVER
}

/** What went wrong with a tool server. Requests fail with a bare "fetch failed" and the reason beneath. */
export function describeError(error: unknown): string {
  const { name, message, cause } = error as Error
  if (name === 'TimeoutError' || isTimeout(error))
    return 'The server did not answer in time'
  if (error instanceof McpError)
    return message.replace(/^MCP error -?\d+: /, '')
  // An address that answers in JSON, but not as a tool server.
  if (name === 'ZodError' && message.includes('"jsonrpc"'))
    return NO_SERVER
  if (message === 'fetch failed' && cause instanceof Error)
    return cause.message || (cause as NodeJS.ErrnoException).code || message
  return (error instanceof StreamableHTTPError && explainAnswer(error)) || message || 'Unknown error'
}
