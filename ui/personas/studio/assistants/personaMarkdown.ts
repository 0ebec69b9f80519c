/*
 * Renders a persona as Markdown, with its settings first, then the description, the system prompt
 * and the numbered examples.
 */
import type { PersonaRow } from '#ui/data/schema/schema.ts'

const ROLES = { user: 'User', assistant: 'Assistant', system: 'System' }

/** What a persona is told, as a text for people and other programs. */
export function toMarkdown(
  { name, description, systemPrompt, fewShotPrompts }: Pick<PersonaRow, 'name' | 'description' | 'systemPrompt' | 'fewShotPrompts'>,
  tags: readonly string[],
): string {
  // Text that is missing or only whitespace gives an italic placeholder. An unknown role is
  // labelled as User, so a second example of that kind reads '### 2. User'.
  return [
    '# Assistant Persona Prompt',
    `Persona: ${name}`,
    `Tags: ${tags.join(', ')}`,
    `System Prompt Mode: ${systemPrompt.mode ?? 'append'}`,
    '',
    '## Description',
    description?.trim() || '_No description configured._',
    '',
    '## System Prompt',
    systemPrompt.text?.trim() || '_No system prompt configured._',
    ...(fewShotPrompts ?? []).flatMap(({ type, text }, index) => ['', `### ${index + 1}. ${ROLES[type] ?? ROLES.user}`, text.trim() || '_Empty example_']),
  ].join('\n')
}
