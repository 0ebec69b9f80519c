const LOST_LINE = /^(?:UND_ERR_|ECONN|EPIPE|ETIMEDOUT|ENOTFOUND|EAI_|EHOST|ENET)/

/** What to say when a server does not answer, or no more. The client's own words for it say nothing to a reader. */
export function whenOffline(
  error: unknown,
  server: string,
  advice = 'Check the internet connection. What has arrived stays, and the next try goes on from there',
): Error | undefined {
  const { message, name, cause } = error as Error
  const isOffline = message === 'fetch failed' || name === 'TimeoutError'
    || [error, cause].some(one => LOST_LINE.test((one as NodeJS.ErrnoException | undefined)?.code ?? ''))
  return isOffline ? new Error(`${server} cannot be reached. ${advice}`, { cause: error }) : undefined
}
