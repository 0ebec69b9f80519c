/*
 * Checks how the model list is filtered, sorted and split into sections. Two providers with two
 * models each form the fixed input, with one model pinned; each table row changes a few display
 * settings or the search text and names the sections it expects. The sections are reduced to plain
 * text first, so a row can be read at a glance.
 */
import type { RegistryModel } from '../providers/languageModelProvider.ts'
import type { ModelListDisplay, ModelSection } from './modelSections.ts'
import { describe, expect, it } from 'vitest'
import { buildModelSections, displayNameOf, hasOnlyPurposes } from './modelSections.ts'

function model(providerId: string, id: string, purpose?: Record<string, boolean>): RegistryModel {
  return { id, name: id, providerId, providerSpecificId: `${providerId}::${id}`, metadata: { label: '', purpose } }
}

/**
 * Purposes are written here under their older names, code and reasoning, so the rows that ask for
 * coding or thinking pass only through the aliases.
 */
const coder = model('lab', 'coder', { code: true })
const thinker = model('lab', 'thinker', { reasoning: true, text: true })
const plain = model('home', 'plain')
const writer = model('home', 'writer', { text: true })
const groups = [
  { name: 'Lab', createdAt: '2026-01-02', models: [thinker, coder] },
  { name: 'Home', models: [writer, plain] },
]
/**
 * The neutral display: no sorting or purpose filter, and grouped. A row states only what differs
 * from it.
 */
const asStored: ModelListDisplay = { isFuzzy: false, purposes: [], providerSort: 'none', providerDirection: 'asc', isGrouped: true, modelSort: 'none', modelDirection: 'asc' }

/**
 * Maps each section's name to its model ids in order, joined by spaces, as in "thinker coder".
 * Sections of the same name would fall together.
 */
function outline(sections: ModelSection[]): Record<string, string> {
  return Object.fromEntries(sections.map(({ name, models }) => [name, models.map(({ id }) => id).join(' ')]))
}

// Only a label that starts with a slash or a drive letter and ends in .gguf is cut down to the
// file's name.
it.each([
  ['/srv/models/Qwen3-8B-Q4_K_M.gguf', 'Qwen3-8B-Q4_K_M'],
  ['C:\\models\\one.gguf', 'one'],
  ['one.gguf', 'one.gguf'],
  ['meta-llama/Llama-3.3-70B', 'meta-llama/Llama-3.3-70B'],
])('calls %s %s', (id, name) => expect(displayNameOf(model('home', id))).toBe(name))

describe('sections of the model list', () => {
  it.each<[string, Partial<ModelListDisplay>, string, Record<string, string>]>([
    ['lists a pinned model twice when grouped', {}, '', { Pinned: 'coder', Lab: 'thinker coder', Home: 'writer plain' }],
    ['lists a pinned model once when flat', { isGrouped: false }, '', { Pinned: 'coder', All: 'thinker writer plain' }],
    ['keeps a found provider\'s models, but pinned ones only by their own name', { isGrouped: false }, 'lab', { All: 'thinker coder' }],
    ['does not filter pinned models by purpose', { purposes: ['thinking'] }, '', { Pinned: 'coder', Lab: 'thinker' }],
    ['knows the older name of a purpose', { purposes: ['coding'], isGrouped: false }, 'cod', { Pinned: 'coder' }],
    ['puts the most recent first', { modelSort: 'recent', modelDirection: 'desc', isGrouped: false }, '', { Pinned: 'coder', All: 'plain thinker writer' }],
    ['puts a provider without a date first', { providerSort: 'createdAt' }, '', { Pinned: 'coder', Home: 'writer plain', Lab: 'thinker coder' }],
    ['finds with letters left out', { isFuzzy: true }, 'thkr', { Lab: 'thinker' }],
    ['does not gather letters from the provider\'s name and the model\'s', { isFuzzy: true }, 'hwr', {}],
    ['finds each word in either name', { isFuzzy: true }, 'wrtr hm', { Home: 'writer' }],
    ['finds a model by its provider and name, with hyphens or without', {}, 'lab-cod', { Lab: 'coder' }],
    ['finds the same with letters left out', { isFuzzy: true }, 'lab-cod', { Lab: 'coder' }],
    ['takes words with a hyphen for one name', {}, 'cod-lab', {}],
    ['shows nothing when nothing is found', {}, 'xyz', {}],
  ])('%s', (_, display, searchText, expected) => {
    // The recency key has the form that modelKey builds, provider id, hyphen, model id. Only plain
    // has a value, 2; the others count as 0 and keep their order, which gives "plain thinker
    // writer" in descending order.
    const sections = buildModelSections({ groups, pinned: [coder], searchText, display: { ...asStored, ...display }, recency: { 'home-plain': 2 }, titles: { pinned: 'Pinned', models: 'All' } })
    expect(outline(sections)).toEqual(expected)
    // toEqual ignores the order of keys, so the order of the sections needs a check of its own.
    expect(Object.keys(outline(sections))).toEqual(Object.keys(expected))
  })

  it('tells what a model is only good for', () => {
    // The first model passes because false purposes and streaming are left out, so embedding alone
    // remains. The second also does text, and plain states no purpose.
    expect([model('a', 'e', { embedding: true, text: false, streaming: true }), model('a', 't', { embedding: true, text: true }), plain].map(entry => hasOnlyPurposes(entry, ['embedding']))).toEqual([true, false, false])
  })
})
