/*
 * Writes each log call to the console as one finished string, so an object is recorded as it was
 * at that moment.
 */
import { formatLogArguments } from './formatLogArguments.ts'

export const logDebug = (...args: unknown[]): void => console.debug(formatLogArguments(args))
export const logInfo = (...args: unknown[]): void => console.info(formatLogArguments(args))
/**
 * Shares console.info with logInfo, so the output does not tell them apart.
 */
export const logNotice = (...args: unknown[]): void => console.info(formatLogArguments(args))
export const logWarn = (...args: unknown[]): void => console.warn(formatLogArguments(args))

export const logError = (...args: unknown[]): void => console.error(formatLogArguments(args))
