import { formatLogArguments } from './formatLogArguments.ts'

/** Takes error entries to an outside service; none is set unless a company builds one in. */
type ErrorReporter = (report: { error?: Error, message: string }) => void

let reporter: ErrorReporter | undefined

export function setErrorReporter(next: ErrorReporter | undefined): void {
  reporter = next
}

export const logDebug = (...args: unknown[]): void => console.debug(formatLogArguments(args))
export const logInfo = (...args: unknown[]): void => console.info(formatLogArguments(args))
export const logNotice = (...args: unknown[]): void => console.info(formatLogArguments(args))
export const logWarn = (...args: unknown[]): void => console.warn(formatLogArguments(args))

export function logError(...args: unknown[]): void {
  const message = formatLogArguments(args)
  console.error(message)
  if (!reporter)
    return
  try {
    reporter({ message, error: args.find(argument => argument instanceof Error) })
  }
  catch (error) {
    console.warn('log: the error reporter failed', error)
  }
}
