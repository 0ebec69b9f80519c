import type { CodingService } from '#shared/engines/cliProxy.ts'

/** Services without an icon show the first letter of their name. */
export const CODING_SERVICE_ICONS: Partial<Record<CodingService, string>> = {
  'claude': 'IconClaude',
  'openai': 'IconOpenAI',
  'gemini': 'IconGemini',
  'qwen': 'IconQwen',
  'github-copilot': 'IconGitHubCopilot',
  'kimi': 'IconKimi',
  'antigravity': 'IconAntigravity',
}
