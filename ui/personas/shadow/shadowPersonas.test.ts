/*
 * Checks how the talk of splits is laid out and shortened, when a run is due by itself, and how
 * analyses and settings are stored. The first checks work on plain values made by talk or from a
 * short string; those under 'analyses' call openTestWorkspaceDb before each test and go through
 * the data functions. Several writes start together there, so that lost versions or counts would
 * show.
 */
import type { SplitTalk } from './shadowContext.ts'
import { beforeEach, describe, expect, it } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { Result } from '#ui/core/result.ts'
import { createNewConversationText, fetchConversationTextById } from '#ui/data/conversations/conversationTexts.ts'
import { changeShadowPersonaSettings, createShadowPersonaOutput, createShadowPersonaRecord, deleteShadowPersonaRecord, listShadowPersonaOutputs } from '#ui/data/personas/shadowPersonas.ts'
import { buildContextText, detectShadowContextMode, isRunDue } from './shadowContext.ts'
import { shortenTalk } from './shortenTalk.ts'

/**
 * The texts alternate between user and assistant, beginning with the user: talk('A', 'one', 'two',
 * 'three') ends with a user message. A null model gives a split without model info.
 */
function talk(model: string | null, ...texts: string[]): SplitTalk {
  return {
    messages: texts.map((text, index) => ({ role: index % 2 ? 'assistant' : 'user', text })),
    modelInfo: model ? { id: model, providerId: 'p' } : null,
    modelName: model ?? 'Unknown Model',
  }
}

describe('what a shadow persona reads', () => {
  it.each([
    ['one split, whatever is asked', 'auto', [talk('A', 'Which is better?')], 'combined'],
    ['the same model, asked to compare', 'auto', [talk('A', 'Hi'), talk('A', 'The PROS AND CONS, please')], 'comparative'],
    ['the same model, asked for a summary', 'auto', [talk('A', 'Compare them', 'Done', 'Sum it up'), talk('A', 'Sum it up')], 'per_split'],
    ['a split without a model beside one with', 'auto', [talk('A', 'Hi'), talk(null, 'Hi')], 'comparative'],
    ['a layout that was chosen', 'combined', [talk('A', 'Hi'), talk('B', 'Hi')], 'combined'],
  ] as const)('%s', (_, mode, splits, layout) => {
    expect(detectShadowContextMode(mode, splits)).toBe(layout)
  })

  it.each([
    ['what was said before the question', 'System. First? Yes. Why? Because.', 'System. Why? Because.', 20],
    ['the middle of a long answer', `System. First? Yes. Why? Begin${'x'.repeat(900)}end.`, /^System\. Why\? Begin.*truncated.*end\.$/s, 200],
    ['the first of many answers', `System. Why? ${'a'.repeat(300)}. ${'b'.repeat(300)}. Because.`, /^System\. Why\? b+\. Because\.$/, 160],
    ['the middle of a long question', `Yes. Begin${'x'.repeat(900)}end? Because.`, /^(Yes\. )?Begin.*truncated.*end\? Because\.$/s, 200],
  ] as const)('leaves out %s', (_, said, kept, tokens) => {
    // Each word is one message, and its form sets the role: 'System.' is the system, a final '?'
    // the user, anything else the assistant. The long runs of letters hold no space, so each
    // reaches shortenTalk as a single message.
    const messages = said.split(' ').map(content => ({ role: content === 'System.' ? 'system' as const : content.endsWith('?') ? 'user' as const : 'assistant' as const, content }))
    const read = shortenTalk(messages, tokens)
    expect(read.isShortened).toBe(true)
    // The patterns leave open how much of a long text is kept, since only its beginning, its end
    // and the mark between them matter.
    expect(read.messages.map(({ content }) => content).join(' ')).toEqual(typeof kept === 'string' ? kept : expect.stringMatching(kept))
  })

  it('pairs exchanges by their place, and goes on with the longer split', () => {
    expect(buildContextText('comparative', [talk('A', 'one', 'two', 'three'), talk('B', 'uno')])).toBe(
      '<ComparativeContext>\n\n<!-- Exchange 1 -->\n[User]: one\n[User]: uno\n\n\n<!-- Exchange 2 -->\n[A]: two\n\n\n<!-- Exchange 3 -->\n[User]: three\n\n</ComparativeContext>\n',
    )
  })
})

// An interval of 0 stands for the default of 5, so 4 replies are too few and 5 enough. With -1 the
// threshold is 1, which 0 replies do not reach.
it.each([
  ['everyMessage', undefined, 1, true],
  ['everyMessage', undefined, 0, false],
  ['everyNMessages', 0, 4, false],
  ['everyNMessages', 0, 5, true],
  ['everyNMessages', -1, 0, false],
  ['manual', undefined, 9, false],
] as const)('runs by itself: %s, %s, after %i replies: %s', (updateTrigger, messageInterval, replies, isDue) => {
  expect(isRunDue({ updateTrigger, messageInterval }, replies)).toBe(isDue)
})

describe('analyses', () => {
  beforeEach(openTestWorkspaceDb)

  it('are numbered, keep to their limit, and end with their shadow persona', async () => {
    await Result.orThrow(createNewConversationText({ id: 'talk', title: 'Talk' }))
    const { id } = (await createShadowPersonaRecord({ name: 'Log', personaId: 'p', config: { updateTrigger: 'manual', maxVersionsToKeep: 2, autoDeleteOldVersions: true } })).unwrap()
    const write = (conversationId: string, content: string) => createShadowPersonaOutput({ conversationId, shadowPersonaId: id, content })
    // The three writes overlap, yet each must get a version of its own. With a limit of 2, version
    // 1 is gone and the newest comes first.
    await Promise.all(['a', 'b', 'c'].map(content => write('talk', content)))
    expect((await listShadowPersonaOutputs('talk')).unwrap().map(({ version }) => version)).toEqual([3, 2])
    // The conversation was deleted during the run.
    expect((await write('gone', 'd')).unwrap()).toBeUndefined()
    expect((await listShadowPersonaOutputs('gone')).unwrap()).toEqual([])

    // Each call adds 1 to the stored count it is given, so three overlapping calls reach 3 only if
    // they are applied one after the other.
    const count = () => changeShadowPersonaSettings('talk', settings => ({ shadowPersonaId: id, isActive: true, monitoredSplits: [], messageCountSinceProcess: (settings?.messageCountSinceProcess ?? 0) + 1 }))
    await Promise.all([count(), count(), count()])
    const settings = async () => (await fetchConversationTextById('talk')).unwrap()!.shadowPersonaSettings
    expect(await settings()).toMatchObject({ messageCountSinceProcess: 3 })
    await Result.orThrow(deleteShadowPersonaRecord(id))
    expect(await settings()).toBeNull()
    expect((await listShadowPersonaOutputs('talk')).unwrap()).toEqual([])
  })
})
