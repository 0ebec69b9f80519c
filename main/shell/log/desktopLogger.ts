import type { FileLevel } from './logFile.ts'
import { join } from 'node:path'
import { format } from 'node:util'
import { logsFolder } from '../identity.ts'
import { createLogFile } from './logFile.ts'

type ConsoleLevel = 'error' | 'warn' | 'info' | 'debug'
type LogLine = (...args: unknown[]) => void

export type DesktopLogger = Record<'error' | 'warn' | 'info' | 'verbose' | 'debug' | 'silly' | 'log', LogLine>

const DEBUG_LOG_LEVELS = new Set(['debug', 'verbose', 'silly'])

function shouldShowDebugLogs(env: Record<string, string | undefined>): boolean {
  return DEBUG_LOG_LEVELS.has(env.VORN_DESKTOP_LOG_LEVEL?.toLowerCase() ?? '') || env.DEBUG === 'true'
}

const file = createLogFile()
const showsDebug = shouldShowDebugLogs(process.env)

export const getAppLogPath = (): string => join(logsFolder, 'app.log')

/** Called once, before the first line that shall stay. */
export function configureDesktopLogger(fileName: string): void {
  file.open(join(logsFolder, fileName))
}

function consoleLine(scope: string | undefined, args: unknown[]): string {
  const text = format(...args).trim()
  return text && scope ? `${scope}: ${text}` : text
}

/** Without a level for the console, lines go to the file alone. */
function write(scope: string | undefined, fileLevel: FileLevel, consoleLevel?: ConsoleLevel): LogLine {
  return (...args) => {
    file.write(fileLevel, scope, args)
    const line = consoleLevel && consoleLine(scope, args)
    if (line && (consoleLevel !== 'debug' || showsDebug))
      console[consoleLevel](line)
  }
}

/** Writes to the log file and echoes to the console. */
export function createDesktopLogger(scope?: string): DesktopLogger {
  return {
    error: write(scope, 'error', 'error'),
    warn: write(scope, 'warn', 'warn'),
    info: write(scope, 'info', 'info'),
    verbose: write(scope, 'verbose', 'debug'),
    debug: write(scope, 'debug', 'debug'),
    silly: write(scope, 'silly', 'debug'),
    log: write(scope, 'info', 'info'),
  }
}

/** For areas that write much: their lines go to the log file alone. */
export function createFileLogger(scope: string): DesktopLogger {
  return {
    error: write(scope, 'error'),
    warn: write(scope, 'warn'),
    info: write(scope, 'info'),
    verbose: write(scope, 'verbose'),
    debug: write(scope, 'debug'),
    silly: write(scope, 'silly'),
    log: write(scope, 'info'),
  }
}
