import { ACPError } from '../acpError.ts'

const FAILURES = { start: 'cannot start', prompt: 'could not send this request' }
const NO_CREDIT = /credit balance is too low|insufficient credit|no credit/i

interface ClaudeCommand { command: string, args?: string[], env: NodeJS.ProcessEnv }

/** With an address of its own, Claude's adapter speaks with a local model, which costs nothing. */
const asksClaude = ({ command, args = [], env }: ClaudeCommand) => !env.ANTHROPIC_BASE_URL && /claude/i.test([command, ...args].join(' '))

/** Claude prints that an account has no credit left, and then answers as if all were well, or not at all. */
export function creditError(agent: ClaudeCommand, output: string, moment: keyof typeof FAILURES): ACPError | undefined {
  return asksClaude(agent) && NO_CREDIT.test(output)
    ? new ACPError('AUTHENTICATION_FAILED', `Claude ${FAILURES[moment]} because your account has no credits.`, { originalError: { output } })
    : undefined
}
