/*
 * Offers ready-made sequences of prompts, each a list of entries to be worked through in order.
 * Plain entries hold a prompt; entries with isMeta steer the run, for example by repeating a
 * stretch, pausing for the user or skipping a step. Later prompts build on the answers before
 * them, and names in double braces stand for values that the user gives, that a loop counts or
 * that an earlier step has saved. Entries depend on each other through these names, through loopId
 * and through their position, so moving one can break another.
 */
import type { TurnstileEntry } from '#ui/data/schema/turnstileEntries.ts'

/**
 * Names have to match across the entries, and no type checks that they do. The checkpoint in
 * 'Plan, Ask Me, Carry Out' asks for 'remarks', which the prompt after it uses under the same
 * name. In 'Translate and Check' the first step saves 'translation', which two later prompts read,
 * so it has to stay ahead of them.
 */
export interface RegistryTurnstile {
  /**
   * There is no separate id, so the name is what tells one turnstile from another; those in the
   * list all differ.
   */
  name: string
  /**
   * One phrase on what the steps do, without a full stop. Numbers in it repeat those of the
   * entries: 'up to four times' goes with maxIterations 4, and 'asks three questions' with
   * maxIterations 3 and with the 'of 3' in the prompt. Change them together.
   */
  description: string
  /**
   * Any text is accepted, so a misspelt word would pass as a category of its own. Two turnstiles
   * share 'Writing' and have to spell it alike. The type lets it be absent, although the built-in
   * ones all set it.
   */
  category?: string
  /**
   * The icon's name has its set as a prefix, as in 'tabler:scale'. The built-in turnstiles give no
   * color, so a reader of this type has to manage without one.
   */
  colorIcon?: { name: string, color?: string }
  /**
   * A loop covers what stands between loopStart and the loopEnd with the same loopId. In 'Polish
   * Until It Holds' the exit pattern is case-sensitive, so the prompt has to ask for exactly
   * NOTHING LEFT at the start of the answer; with other words the loop would go through all 4
   * rounds. In 'Review a Change' an answer that starts with NO FAULTS passes the condition and
   * skips 1 entry, the one that doubts the findings, while the remarks on names and tests follow
   * either way. An entry inserted right after the condition would be skipped instead.
   */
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
    description: 'Answers, improves the answer up to four times, and stops when nothing is left to mend',
    category: 'Quality',
    colorIcon: { name: 'tabler:sparkles' },
    entries: [
      { prompt: '{{task!}}' },
      { isMeta: true, type: 'loopStart', loopId: 'polish', maxIterations: 4, exitCondition: { target: 'assistant', kind: 'startsWith', pattern: 'NOTHING LEFT', caseSensitive: true } },
      { prompt: 'Round {{loop.iteration}}: check your last answer for mistakes, gaps and claims without grounds. If you find any that matter, answer with the corrected version in full. If not, begin with the words NOTHING LEFT and repeat the answer.' },
      { isMeta: true, type: 'loopEnd', loopId: 'polish' },
    ],
  },
  {
    name: 'Plan, Ask Me, Carry Out',
    description: 'Makes a plan, waits for your remarks, then works by it',
    category: 'Planning',
    colorIcon: { name: 'tabler:target' },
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
  {
    name: 'Translate and Check',
    description: 'Translates a text, translates it back without seeing the original, and mends what has changed on the way',
    category: 'Writing',
    colorIcon: { name: 'tabler:language' },
    entries: [
      { prompt: 'Translate this text into {{language!}}. Keep its tone. Answer with the translation alone.\n\n{{text!}}', saveOutputAs: 'translation' },
      { isMeta: true, type: 'cs' },
      { prompt: 'Translate this text into {{original language:English}}, as literally as it can be read. Answer with the translation alone.\n\n{{translation}}', saveOutputAs: 'back' },
      { prompt: 'Here is an original, a translation into {{language!}}, and that translation turned back.\n\nOriginal:\n{{text!}}\n\nTranslation:\n{{translation}}\n\nTurned back:\n{{back}}\n\nWhere the last one says something else than the original, correct the translation. Answer with the final translation alone.' },
    ],
  },
  {
    name: 'Review a Change',
    description: 'Reads a change for faults, doubts its own findings, then looks at names and tests',
    category: 'Coding',
    colorIcon: { name: 'tabler:git-merge' },
    entries: [
      { prompt: 'Read this change as the person who has to run it tonight. List what can fail, the worst first, each with its line and the input that makes it fail. When nothing can, answer only with NO FAULTS.\n\n{{change!}}' },
      { isMeta: true, type: 'if', condition: { target: 'assistant', kind: 'startsWith', pattern: 'NO FAULTS', caseSensitive: true }, onPass: 'skipNext', onFail: 'continue', skipCount: 1 },
      { prompt: 'Try to prove each of your findings wrong, from the code alone. Keep those that survive, and say in one sentence why each does.' },
      { prompt: 'Now look only at names, structure and tests. At most five remarks, each with a suggestion that can be applied as it is.' },
    ],
  },
  {
    name: 'Explain, Then Ask Me',
    description: 'Explains a subject, asks three questions about it, and says what was missing in your answers',
    category: 'Learning',
    colorIcon: { name: 'tabler:school' },
    entries: [
      { prompt: 'Explain {{subject!}} to {{reader:somebody who hears of it for the first time}}, with one example that carries through the whole explanation.' },
      { isMeta: true, type: 'loopStart', loopId: 'questions', maxIterations: 3 },
      { prompt: 'Ask me question {{loop.iteration}} of 3. It should show whether I have understood, not whether I remember. Only the question.' },
      { isMeta: true, type: 'checkpoint', checkpointMessage: 'What is your answer?', promptForVariables: ['answer'] },
      { prompt: 'My answer: {{answer:I do not know}}\n\nSay what is right in it, what is missing, and the one thought that would have led me there.' },
      { isMeta: true, type: 'loopEnd', loopId: 'questions' },
    ],
  },
  {
    name: 'From Notes to Tasks',
    description: 'Turns the notes of a meeting into decisions, tasks and a message to those who were there',
    category: 'Productivity',
    colorIcon: { name: 'tabler:notes' },
    entries: [
      { prompt: 'These are the notes of a meeting:\n\n{{notes!}}\n\nList what was decided, and what was left open. Add nothing that is not in the notes.' },
      { prompt: 'Make a table of the tasks that follow: task, who, until when. Write a question mark where the notes do not say it.' },
      { prompt: 'Write a short message to those who were there: the decisions, the tasks, and the question marks as questions to the people concerned.' },
    ],
  },
  {
    name: 'Sources Side by Side',
    description: 'Takes apart what several texts claim, and shows where they disagree',
    category: 'Research',
    colorIcon: { name: 'tabler:books' },
    entries: [
      { prompt: 'Here are several texts on {{question!}}:\n\n{{texts!}}\n\nFor each text list its claims that bear on the question, each with the words it stands on.' },
      { prompt: 'Put the claims side by side: which are shared, which contradict each other, and which does only one text make?' },
      { prompt: 'For each contradiction say which side is better supported by what the texts themselves show, and what one would have to look up to settle it. End with the answer to the question as far as these texts carry it.' },
    ],
  },
]
