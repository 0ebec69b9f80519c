/** Where each coding agent looks for skills of its own, below the user's home folder. Enabled skills are linked there. */
export const AGENT_NATIVE_SKILLS_DIRS: Readonly<Record<string, string>> = {
  claude: '.claude/skills',
  gemini: '.gemini/skills',
  qwen: '.qwen/skills',
  codex: '.codex/skills',
  opencode: '.config/opencode/skills',
  goose: '.config/goose/skills',
}
