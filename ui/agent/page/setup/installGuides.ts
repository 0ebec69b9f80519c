/*
 * Holds a table of coding agents with their documentation and commands, and fits such a command to
 * the user's system. `signInCommand` finds a guide by its id and sends its run command through
 * `commandIn`, together with what `currentSystem` reports.
 */
import type { CodingAgentId } from '#shared/agents/agentIds.ts'

interface InstallGuide { id: CodingAgentId, docs: string, installCommand: string, runCommand: string }

/** What the agents' makers tell their users to do. */
export const INSTALL_GUIDES: InstallGuide[] = [
  { id: 'claude', docs: 'https://code.claude.com/docs/en/quickstart', installCommand: 'npm install -g @anthropic-ai/claude-code', runCommand: 'claude' },
  { id: 'gemini', docs: 'https://github.com/google-gemini/gemini-cli#readme', installCommand: 'npm install -g @google/gemini-cli', runCommand: 'gemini' },
  { id: 'codex', docs: 'https://developers.openai.com/codex/cli', installCommand: 'npm install -g @openai/codex', runCommand: 'codex' },
  { id: 'qwen', docs: 'https://github.com/QwenLM/qwen-code#readme', installCommand: 'npm install -g @qwen-code/qwen-code', runCommand: 'qwen' },
  { id: 'opencode', docs: 'https://opencode.ai/docs', installCommand: 'npm install -g opencode-ai', runCommand: 'opencode auth login' },
]

/** PowerShell takes the script among a program's names, and by Windows' default runs none. */
export const commandIn = (system: SystemId, command: string): string => system === 'windows' ? `cmd /c ${command}` : command

/** The command by which the user signs in at an agent. */
export function signInCommand(agentId: string): string | undefined {
  const guide = INSTALL_GUIDES.find(({ id }) => id === agentId)
  // An id without a guide gives undefined. For 'codex' the result is `cmd /c codex` on Windows and
  // plain `codex` elsewhere.
  return guide && commandIn(currentSystem(), guide.runCommand)
}

export const SYSTEMS = [
  { id: 'mac', label: 'macOS', icon: 'tabler:brand-apple' },
  { id: 'windows', label: 'Windows', icon: 'tabler:brand-windows' },
  { id: 'linux', label: 'Linux', icon: 'IconLinux' },
] as const

/**
 * Taken from the table, whose `as const` keeps the ids literal: without it this would be any
 * string.
 */
export type SystemId = typeof SYSTEMS[number]['id']

export function currentSystem(): SystemId {
  // Without a desktop API both flags are undefined, and the answer falls through to 'linux'.
  const { isMac, isWin } = globalThis.desktopApi ?? {}
  return isMac ? 'mac' : isWin ? 'windows' : 'linux'
}
