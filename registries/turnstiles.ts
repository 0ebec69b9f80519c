import type { TurnstileEntry } from '#ui/data/schema/turnstileEntries.ts'

export interface RegistryTurnstile {
  name: string
  description: string
  category?: string
  colorIcon?: { name: string, color?: string }
  entries: TurnstileEntry[]
}

/** Work that goes better in several steps than in one long prompt. */
export const builtInTurnstiles: RegistryTurnstile[] = [
  {
    name: 'Draft, Criticise, Rewrite',
    description: 'Writes a text, finds its weakest points, then mends them',
    category: 'Writing',
    colorIcon: { name: 'tabler:writing' },
    entries: [
      { prompt: 'Write {{what!}} for {{reader:people who know little about it}}. Write only the text itself.', saveOutputAs: 'draft' },
      { prompt: 'Read your text as a strict editor. Name the three points that weaken it most, each with the sentence concerned and what is wrong with it. Do not rewrite anything yet.', saveOutputAs: 'criticism' },
      { prompt: 'Now rewrite the text so that all three points are settled. Keep what was good. Answer with the new text alone.' },
    ],
  },
  {
    name: 'Polish Until It Holds',
    description: 'Improves the last reply up to four times, and stops when nothing is left to mend',
    category: 'Quality',
    colorIcon: { name: 'tabler:repeat' },
    entries: [
      { isMeta: true, type: 'loopStart', loopId: 'polish', maxIterations: 4, exitCondition: { target: 'assistant', kind: 'startsWith', pattern: 'NOTHING LEFT', caseSensitive: true } },
      { prompt: 'Round {{loop.iteration}}: check your last answer for mistakes, gaps and claims without grounds. If you find any that matter, answer with the corrected version in full. If not, begin with the words NOTHING LEFT and repeat the answer.' },
      { isMeta: true, type: 'loopEnd', loopId: 'polish' },
    ],
  },
  {
    name: 'Plan, Ask Me, Carry Out',
    description: 'Makes a plan, waits for your remarks, then works by it',
    category: 'Planning',
    colorIcon: { name: 'tabler:list-check' },
    entries: [
      { prompt: 'I want to reach this: {{goal!}}\n\nMake a plan of five steps at most. For each step say what comes out of it. End with the one question whose answer would change the plan most.' },
      { isMeta: true, type: 'checkpoint', checkpointMessage: 'What should be different in the plan?', promptForVariables: ['remarks'] },
      { prompt: 'My remarks on the plan: {{remarks:none, it is fine}}\n\nAdjust the plan where they ask for it, then carry out everything that you can do here and now, step by step.' },
    ],
  },
  {
    name: 'Three Views, One Answer',
    description: 'Argues for, argues against, then weighs both',
    category: 'Analysis',
    colorIcon: { name: 'tabler:scale' },
    entries: [
      { prompt: 'Make the strongest honest case for this: {{proposal!}}' },
      { prompt: 'Now the strongest honest case against it. Answer the arguments above, do not only list others.' },
      { prompt: 'Weigh both cases. Which side carries more, how sure are you, and what could one find out cheaply that would settle it? Five sentences.' },
    ],
  },
]
