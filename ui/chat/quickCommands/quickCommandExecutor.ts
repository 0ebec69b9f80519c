/*
 * Runs a command for callers that want a result instead of an exception. The command, given
 * directly or found by its text, is checked against the context, sent over the bus, and the
 * outcome is turned into a result object.
 */
import type { QuickCommand, QuickCommandContext } from './quickCommand.ts'
import { isEnabledIn, isVisibleIn } from './quickCommand.ts'
import { quickCommandBus } from './quickCommandBus.ts'
import { quickCommandRegistry } from './quickCommandRegistry.ts'

export interface QuickCommandResult { success: boolean, command?: QuickCommand, error?: string }

const isAvailable = (command: QuickCommand, context: QuickCommandContext) => isVisibleIn(command, context) && isEnabledIn(command, context)

async function execute(command: QuickCommand, context: QuickCommandContext): Promise<QuickCommandResult> {
  // Checked before visibility, so a command that fails both tests gets this message, as 'resend'
  // does when the target is a reply.
  if (!isEnabledIn(command, context))
    return { success: false, command, error: 'Command is not enabled in current context' }
  if (!isVisibleIn(command, context))
    return { success: false, command, error: 'Command is not available in current context' }
  try {
    // Waits for all handlers concerned and throws if one of them rejects. If none is subscribed it
    // resolves as well, and the result is a success.
    await quickCommandBus.emit({ command, context, timestamp: Date.now() })
    return { success: true, command }
  }
  catch (error) {
    return { success: false, command, error: error instanceof Error ? error.message : 'Unknown error occurred' }
  }
}

/** Runs commands that fit the split's present state. */
export const quickCommandExecutor = {
  isAvailable,
  execute,
  async executeByText(text: string, context: QuickCommandContext): Promise<QuickCommandResult> {
    // Takes off one leading backslash, so `\r` and `r` name the same command.
    const name = text.replace(/^\\/, '')
    const command = quickCommandRegistry.findCommand(name)
    return command ? execute(command, context) : { success: false, error: `Command not found: ${name}` }
  },
}
