/*
 * Checks the matchmaker from its catalogue through the ranking to the saved presets. The first
 * group runs on the real catalogue and price lists, so it fails when the data is incomplete; the
 * model list and the ranking use small invented models whose scores can be worked out by hand. The
 * presets go through the store into a test database that is opened anew for each test.
 */
import type { ModelStrengths } from '#registries/modelStrengths.ts'
import type { ModelPrices } from '#ui/models/usage/useModelPrices.ts'
import type { MatchmakerModel } from './matchmakerModels.ts'
import type { StrengthWeight } from './strengths.ts'
import { sql } from 'drizzle-orm'
import { createPinia, setActivePinia } from 'pinia'
import { beforeAll, beforeEach, describe, expect, it } from 'vitest'
import { modelStrengths, STRENGTHS } from '#registries/modelStrengths.ts'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { loadPriceLists } from '#ui/models/usage/priceLists.ts'
import { gaugeColor } from './gaugeColor.ts'
import { buildMatchmakerModelList } from './matchmakerModels.ts'
import { useModelMatchmakerStrengthPresetsStore } from './modelMatchmakerStrengthPresetsStore.ts'
import { rankModelsByStrengths } from './rankModelsByStrengths.ts'

describe('the catalogue', () => {
  // The lists have to be loaded before any model list is built from the default prices, otherwise
  // remote models would find no entry.
  beforeAll(loadPriceLists)

  it('has every model once, with all its strengths', () => {
    expect(new Set(modelStrengths.map(({ model }) => model)).size).toBe(modelStrengths.length)
    const values = modelStrengths.map(({ strengths }) => strengths.split(' ').map(Number))
    // Collects the faulty rows and compares them with an empty list, so a failure shows the
    // numbers concerned. Text that is no number becomes NaN and fails both comparisons.
    expect(values.filter(numbers => numbers.length !== STRENGTHS.length || !numbers.every(value => value >= 0 && value <= 100))).toEqual([])
  })

  it('finds size and price of every remote model in what the program brings along', () => {
    const models = buildMatchmakerModelList()
    // The builder drops remote models without a price, so a shorter list reveals a missing entry.
    expect(models).toHaveLength(modelStrengths.length)
    // All four measures have to be known and above zero; a price of 0 counts as missing here.
    expect(models.filter(({ type, extras }) => type === 'remote' && Object.values(extras).filter(({ actual }) => actual > 0).length !== 4)).toEqual([])
  })
})

describe('the model list', () => {
  // The prices below are keyed by the bare id, so these tests rely on the price key of an 'openai'
  // model being just its id.
  const remote = (id: string): ModelStrengths => ({ model: id, provider: 'P', strengths: '50', remote: { vendorId: 'openai', id } })
  // The output cost is 0 for everyone, which makes the dearest output cost 0 as well and tests
  // that case along the way.
  const price = (input: number, cost: number) => ({ max_input_tokens: input, max_output_tokens: 10, input_cost_per_token: cost, output_cost_per_token: 0 })
  // Builds the catalogue from the keys of the prices, so every price given has its model.
  const extrasOf = (prices: ModelPrices) => Object.fromEntries(buildMatchmakerModelList(prices, Object.keys(prices).map(remote)).map(({ model, extras }) => [model, extras]))

  it('measures each model against the largest and the dearest', () => {
    // The dearest input costs 4, so b with 1 uses 25 of 100 and scores 75, while a scores 0. With
    // the output free for all, a scores 100 there.
    expect(extrasOf({ a: price(100, 4), b: price(50, 1) })).toMatchObject({
      a: { mit: { actual: 100, normalized: 100 }, ics: { normalized: 0 }, ocs: { normalized: 100 } },
      b: { mit: { actual: 50, normalized: 50 }, ics: { normalized: 75 } },
    })
  })

  it.each([
    ['a number that is missing', { ...price(100, 1), max_input_tokens: undefined }, ['mot', 'ics', 'ocs']],
    ['a text in its place', { ...price(100, 1), max_input_tokens: 'many' }, ['mot', 'ics', 'ocs']],
    ['nothing but zeros', price(0, 0), ['mit', 'mot', 'ics', 'ocs']],
  ])('computes with %s', (_, entry, known) => {
    const { a } = extrasOf({ a: entry })
    // Also fixes the order of the measures. A missing number or a text removes only its own
    // measure, and a zero stays a known value.
    expect(Object.keys(a!)).toEqual(known)
    // A maximum of 0 would give 0 / 0, thus NaN, if it were divided by.
    expect(Object.values(a!).every(({ normalized }) => Number.isFinite(normalized))).toBe(true)
  })

  it('names what a model can do, and leaves out remote ones without a price', () => {
    const catalogue: ModelStrengths[] = [remote('a'), remote('unpriced'), { model: 'l', provider: 'P', strengths: '50', local: 'qwen3-vl:4b' }]
    const models = buildMatchmakerModelList({ a: { supports_vision: true, supports_function_calling: true, supports_reasoning: true } }, catalogue)
    // Remote models start with 'Text' and follow the order of the label table, local ones end with
    // it. The reasoning flag has no label and leaves no trace.
    expect(models.map(({ model, capabilities }) => [model, ...capabilities])).toEqual([['a', 'Text', 'Function Calling', 'Vision'], ['l', 'Function Calling', 'Vision', 'Text']])
  })
})

describe('the ranking', () => {
  // Leaving out `cheapness` gives empty extras, as local models have, which differs from a
  // cheapness of 0.
  const model = (name: string, type: 'local' | 'remote', strengths: Record<string, number>, cheapness?: number): MatchmakerModel =>
    ({ model: name, provider: 'P', type, strengths, capabilities: [], extras: cheapness === undefined ? {} : { ics: { actual: 1, normalized: cheapness } } })
  // 'cheap' lacks `ca` and 'home' lacks `ics`, so the cases below also cover values that a model
  // does not have.
  const models = [model('home', 'local', { jak: 40, ca: 80 }), model('dear', 'remote', { jak: 80, ca: 20 }, 0), model('cheap', 'remote', { jak: 60 }, 50)]
  const both = ['local', 'remote']

  it.each<[string, Record<string, number>, string[], [string, number][]]>([
    ['nothing without weights', { jak: 0 }, both, []],
    ['nothing without types', { jak: 100 }, [], []],
    ['the others by their share of the best', { jak: 100 }, both, [['dear', 100], ['cheap', 75], ['home', 50]]],
    ['several strengths together', { jak: 50, ca: 100 }, both, [['home', 100], ['dear', 60], ['cheap', 30]]],
    ['local models without costs', { ics: 5 }, both, [['cheap', 100], ['home', 0], ['dear', 0]]],
    ['none first by what nobody has', { sum: 100 }, both, [['home', 0], ['dear', 0], ['cheap', 0]]],
    ['one type alone', { jak: 5 }, ['local'], [['home', 100]]],
  ])('has %s', (_, weights, types, expected) => {
    const gravity = Object.entries(weights).map(([key, value]) => ({ key, value }))
    // With `jak` 50 and `ca` 100, home has 40 × 50 + 80 × 100 = 10000, dear 6000 and cheap 3000,
    // hence 100, 60 and 30. A missing value counts as 0, equal scores keep the order of the list,
    // and the best is sought only among the chosen types, so home alone gets 100.
    expect(rankModelsByStrengths(models, gravity, types).map(({ model, strengthScore }) => [model, strengthScore])).toEqual(expected)
  })

  it.each([[0, 'red-600'], [10, 'red-600'], [11, 'red-400'], [50, 'amber-400'], [90, 'green-400'], [100, 'green-600']])('colours a score of %d %s', (score, color) => {
    // Each band includes its upper end: 10 still falls in the first, 11 in the second. A score of
    // 0 would land before the first band and is raised to it.
    expect(gaugeColor(score)).toBe(`var(--color-${color})`)
  })
})

describe('presets', () => {
  // Both tests compare the complete list of presets, so one left over from the other would break
  // them.
  beforeEach(async () => {
    await openTestWorkspaceDb()
    setActivePinia(createPinia())
  })

  const weights = (value: number): StrengthWeight[] => [{ key: 'ca', value }]

  it('replace those of the same name, newest first, until they are deleted', async () => {
    const store = useModelMatchmakerStrengthPresetsStore()
    const list = () => store.modelMatchmakerStrengthPresets.map(({ name, payload }) => [name, payload!.gravity[0]?.value])
    // Saved one after the other, since the order is part of the result. Saving 'old' again turns
    // its 5 into 15 but does not move it ahead of 'new'.
    for (const [name, value] of [['old', 5], ['new', 10], ['old', 15]] as const)
      expect(await store.saveModelMatchmakerStrengthPreset({ name, payload: { gravity: weights(value) } })).toMatchObject({ isOk: true })
    expect(list()).toEqual([['new', 10], ['old', 15]])
    // The first entry is 'new', so 'old' has to remain after the deletion.
    const [{ id }] = store.modelMatchmakerStrengthPresets as { id: string }[] as [{ id: string }]
    expect(await store.deleteModelMatchmakerStrengthPreset(id)).toMatchObject({ isOk: true })
    // The row is gone by now, and deleting it again has to be reported as an error.
    expect(await store.deleteModelMatchmakerStrengthPreset(id)).toMatchObject({ isErr: true })
    // The cast gets a wrong shape past the type check. The store has to answer with an error
    // instead of throwing, and the list stays as it was.
    expect(await store.saveModelMatchmakerStrengthPreset({ name: 'odd', payload: { gravity: 'all' } as never })).toMatchObject({ isErr: true })
    expect(list()).toEqual([['old', 15]])
  })

  it('that are damaged keep what can be read, and harm no other', async () => {
    // In the first payload only the weight of 20 is usable: 500 is out of range, 'zz' is no known
    // key and 'much' is no number. The others are cut off, null, or a list instead of an object.
    const damaged = ['{"gravity":[{"key":"ca","value":500},{"key":"ca","value":20},{"key":"zz","value":5},{"key":"la","value":"much"}]}', '{"gravity":', 'null', '[]']
    // Written by SQL directly, because saving through the store refuses such shapes.
    for (const [index, payload] of damaged.entries())
      await getWorkspaceDb().run(sql`INSERT INTO modelMatchmakerStrengthPresets (id, name, payload) VALUES (${`${index}`}, ${`${index}`}, ${payload})`)
    const store = useModelMatchmakerStrengthPresetsStore()
    await store.loadModelMatchmakerStrengthPresets()
    // The newest comes first, so the payload inserted first stands last with its one good weight.
    // The unreadable ones remain as presets with no weights.
    expect(store.modelMatchmakerStrengthPresets.map(({ payload }) => payload!.gravity)).toEqual([[], [], [], weights(20)])
    // Even a row whose JSON is cut off can still be deleted.
    expect(await store.deleteModelMatchmakerStrengthPreset('1')).toMatchObject({ isOk: true })
  })
})
