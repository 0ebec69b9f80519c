/*
 * Checks the texts sent to a model and the reading of its replies, without calling one. A small
 * persona serves the message tests, while hand-written replies and values, several of them
 * malformed, go through the readers. The expected texts are literal, so a changed wording or order
 * in a message fails here.
 */
import { describe, expect, it } from 'vitest'
import { emptyPersona } from '../assistants/personaDraft.ts'
import { formatPersonaForModel, generatorMessage, improverMessage } from './personaInstructions.ts'
import { mergeExtras, readExamples, readFewShots, readGeneratedPersona, readImprovedPersona, sanitizeGeneratedExtras } from './personaReplies.ts'
import { startTraits } from './personaTraits.ts'

const persona = { ...emptyPersona(), name: 'Ann', systemPrompt: { text: 'You edit.' }, fewShotPrompts: [{ type: 'user' as const, text: 'Hi' }, { type: 'assistant' as const, text: 'Yes?' }] }

it('describes a persona, and of its traits only the chosen ones', () => {
  // No paragraph for the description appears, because an empty one is dropped together with its
  // label.
  expect(formatPersonaForModel(persona)).toBe('Name: Ann\n\nSystem Prompt:\n---\nYou edit.\n---\n\nFew Shots:\n1. USER: Hi\n2. ASSISTANT: Yes?')
  const traits = startTraits('formatting', 'pushback')
  traits.values.pushback = 7
  // Formatting was chosen first but comes last: the lines follow the order of the trait table, not
  // that of the choice.
  expect(improverMessage(persona, { improvementNotes: ' Shorter ', traits })).toMatch(/Improvement goals:\nShorter\n\nAssistant trait profile \(apply as behavioral requirements\):\n- Pushback\/challenge level: 7\/10\n- Formatting: Lists$/)
  // With no trait chosen the whole section must go, heading included. The word may therefore not
  // occur in the other sentences of the message either.
  expect(generatorMessage({ description: 'An editor', includeTags: false, tagCount: 3, includeFewShots: true, fewShotPairCount: 2, traits: startTraits() })).not.toContain('trait')
})

describe('what a model sets on a persona', () => {
  it.each([
    ['a text', 'autoResponder', {}],
    ['a list', [true], {}],
    ['flags', { autoResponder: 'true', isolateResponse: true, showFewShotPromptsInConversation: true, other: 1 }, { isolateResponse: true }],
  ])('%s', (_, value, flags) => {
    // The text 'true' is not a boolean and is dropped, and a true for showing examples still comes
    // out false.
    expect(sanitizeGeneratedExtras(value)).toEqual({ ...flags, showFewShotPromptsInConversation: false })
  })

  it('leaves everything else as the user has it', () => {
    const own = { avatarImageDataUrl: 'x', autoResponder: true, showFewShotPromptsInConversation: true }
    expect(mergeExtras(own, sanitizeGeneratedExtras({ isolateResponse: true }))).toEqual({ ...own, isolateResponse: true })
  })
})

it('reads personas and examples in the shapes in which models write them', () => {
  // Several repairs at once: prose and a fence around the JSON, an unknown mode that becomes
  // undefined, a question without an answer that is dropped, and three tags that shrink to one.
  expect(readGeneratedPersona('Sure!\n```json\n{"name":"Bo","systemPrompt":"You help.","systemPromptMode":"sideways","fewShotPrompts":[{"user":"Q","assistant":"A"},{"user":"no answer"}],"suggestedTags":["Work"," work ",""]}\n```')).toEqual({
    name: 'Bo',
    systemPrompt: 'You help.',
    systemPromptMode: undefined,
    description: undefined,
    extras: { showFewShotPromptsInConversation: false },
    fewShotPrompts: [{ type: 'user', text: 'Q' }, { type: 'assistant', text: 'A' }],
    suggestedTags: ['work'],
  })
  expect(readImprovedPersona('I would need to know more.')).toBeUndefined()
  // The reply holds a real line break inside a JSON string, which JSON.parse alone would refuse.
  expect(readImprovedPersona('{"systemPrompt": "You are Ada.\nBe kind.", "extras": {"autoResponder": true}}')).toMatchObject({ systemPrompt: 'You are Ada.\nBe kind.', extras: { autoResponder: true } })
  // The comma before the closing bracket is not valid JSON either. Two pairs make four messages.
  expect(readFewShots('```json\n[{"user":"Q","assistant":"A"},{"user":"R","assistant":"B"},]\n```')).toHaveLength(4)
  const messages = [{ role: 'user', content: 'Q' }, { role: 'assistant', content: 'A' }, { type: 'assistant', text: 'alone' }]
  // Both ways in must agree: the bare list, and the same list as JSON under its key. The last
  // answer follows another answer, so it belongs to no question.
  expect([readExamples(messages), readFewShots(JSON.stringify({ fewShotPrompts: messages }))]).toEqual(Array.from({ length: 2 }, () => [{ type: 'user', text: 'Q' }, { type: 'assistant', text: 'A' }]))
})
