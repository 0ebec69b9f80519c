/*
 * Tests usage records against a test database, and costs against both the price lists and prices
 * fetched from a local server. The usage tests open a database and a new Pinia first, then save
 * through the store and read back. The price tests share the module state of useModelPrices: the
 * first one loads the lists and the fetched prices, and the later ones calculate with them without
 * loading again, so it has to run first.
 */
import { createPinia, setActivePinia } from 'pinia'
import { afterAll, beforeAll, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { overrideAddresses } from '#shared/addresses.ts'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { sendJson, startStandIn } from '#test/world/standIn.ts'
import { useInsightsLanguageModelUsageStore } from './insightsLanguageModelUsageStore.ts'
import { useModelPrices } from './useModelPrices.ts'
import { useTokenCost } from './useTokenCost.ts'

/**
 * A valid record to be spread and varied. Its round figures keep sums easy to check: two such
 * calls make 30 tokens and 1 dollar.
 */
const call = { providerId: 'p', modelId: 'm', providerType: 'openai', promptTokens: 10, completionTokens: 5, totalTokens: 15, totalCostInUSD: 0.5, tokensPerSec: 10 }

describe('usage of models', () => {
  beforeEach(async () => {
    await openTestWorkspaceDb()
    setActivePinia(createPinia())
  })

  it('is summed by day, with both ends of the period', async () => {
    const store = useInsightsLanguageModelUsageStore()
    // Hours from 10:00 to 13:00 UTC stay on the same local day up to ten hours either side of UTC,
    // so the expected dates do not hang on the machine's time zone.
    for (const record of [
      { ...call, createdAt: '2026-01-01 10:00:00' },
      { ...call, createdAt: '2026-01-01 12:00:00', tokensPerSec: 30, providerId: 'other' },
      { ...call, createdAt: '2026-01-03 12:00:00', modelId: 'n' },
      { ...call, createdAt: '2026-01-03 13:00:00', modelId: 'n', tokensPerSec: 0 },
    ])
      expect(await store.saveInsightsLanguageModelUsage(record)).toMatchObject({ isOk: true })
    // Fails the schema check, so no row is written; the counts below would show it otherwise.
    expect(await store.saveInsightsLanguageModelUsage({ ...call, promptTokens: 'many' } as never)).toMatchObject({ isErr: true })

    // The empty list stands for no filter, so the call of 'other' is counted on the first day.
    // January 2 had no calls and is absent rather than 0.
    const days = await store.getInsightsLanguageModelUsageSummaryData({ providerIds: [] })
    expect(days).toMatchObject([{ date: new Date(2026, 0, 1), totalCount: 2, totalTokens: 30, totalCost: 1 }, { date: new Date(2026, 0, 3), totalCount: 2 }])
    // Both limits fall exactly on a record. The one at 12:00 on the first day and the one at 12:00
    // on the third are in; those at 10:00 and 13:00 are out, which leaves one each.
    const until = await store.getInsightsLanguageModelUsageSummaryData({ startDate: '2026-01-01 12:00:00', endDate: '2026-01-03 12:00:00' })
    expect(until.map(({ totalCount }) => totalCount)).toEqual([1, 1])
    expect(await store.getInsightsLanguageModelUsageProviderTokensProcessedData({ providerId: 'p' })).toMatchObject([{ modelId: 'm', totalTokens: 15 }, { modelId: 'n' }])
    expect(await store.getInsightsLanguageModelUsageProviderModelLatencyAndThroughputData({ providerId: 'other', modelId: 'm' })).toMatchObject([{ avgTokensPerSec: 30 }])
    // The two calls of 'n' have speeds 10 and 0. The 0 is left out, so the average is 10 and not
    // 5.
    expect(await store.getInsightsLanguageModelUsageProviderModelLatencyAndThroughputData({ providerId: 'p', modelId: 'n' })).toMatchObject([{ avgTokensPerSec: 10 }])
  })
})

it('counts usage to the day on which it was, as the user\'s clock has it', async () => {
  // Tokyo is nine hours ahead of UTC, so 23:30 on January 1 is 08:30 on January 2 there. The
  // expected date is built in the same zone.
  vi.stubEnv('TZ', 'Asia/Tokyo')
  onTestFinished(() => void vi.unstubAllEnvs())
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
  const store = useInsightsLanguageModelUsageStore()
  await store.saveInsightsLanguageModelUsage({ ...call, createdAt: '2026-01-01 23:30:00' })
  expect(await store.getInsightsLanguageModelUsageSummaryData({})).toMatchObject([{ date: new Date(2026, 0, 2) }])
})

describe('prices', () => {
  let stop: () => Promise<void>
  // What the server sends. Until a test sets it, each request is answered with 503.
  let answer: unknown

  beforeAll(async () => {
    const server = await startStandIn((_, response) => answer ? sendJson(response, answer) : sendJson(response, {}, 503))
    overrideAddresses({ assets: server.address })
    stop = server.stop
  })
  afterAll(async () => {
    overrideAddresses({})
    await stop()
  })

  // A million prompt tokens and two million completion tokens: the cost is the input price plus
  // twice the output price, each in dollars for a million tokens.
  const costOf = (request: { providerType: string, modelId: string, modelIdInResponse?: string, at?: Date }) =>
    useTokenCost().calculateCostFromTokens({ promptTokens: 1_000_000, completionTokens: 2_000_000, ...request }).totalCostInUSD

  it('are the shipped ones until the current ones can be fetched', async () => {
    const prices = useModelPrices()
    // Neither fetched prices nor lists are loaded yet, so the cost is not known.
    expect(costOf({ providerType: 'openai', modelId: 'gpt-5' })).toBe(0)
    await expect(prices.load()).rejects.toThrow('Failed to fetch asset model-prices: 503')
    // The load failed, but it had read the price lists before it asked the server, so they can
    // already be used.
    expect(costOf({ providerType: 'openai', modelId: 'gpt-5' })).toBeCloseTo(21.25)

    const price = (perToken: number) => ({ input_cost_per_token: perToken, output_cost_per_token: perToken })
    // 'half' has an output price but 0 for input, and 'spec' is no object, so that entry is
    // dropped while the others stay.
    answer = { 'gpt-5': price(1), 'gpt-5-dated': price(2), 'openrouter/x/gpt-5': price(3), 'half': { input_cost_per_token: 0, output_cost_per_token: 1 }, 'spec': 'no price' }
    await Promise.all([prices.load(), prices.load()])
    // The name in the response counts first: 1 million × 2 + 2 million × 2. The next line's
    // response name has no price, so the requested name gives 1 million + 2 million.
    expect(costOf({ providerType: 'openai', modelId: 'gpt-5', modelIdInResponse: 'gpt-5-dated' })).toBe(6_000_000)
    expect(costOf({ providerType: 'openai', modelId: 'gpt-5', modelIdInResponse: 'gpt-5-unlisted' })).toBe(3_000_000)
    // For openRouter the response name is passed over. The key becomes 'openrouter/x/gpt-5' at 3 a
    // token, which makes 9 million; plain 'gpt-5' would give 3 million.
    expect(costOf({ providerType: 'openRouter', modelId: 'x/gpt-5', modelIdInResponse: 'gpt-5' })).toBe(9_000_000)
    // A price of 0 on either side counts as not known, so no half of a cost is shown.
    expect(costOf({ providerType: 'openai', modelId: 'half' })).toBe(0)
    // The key would be plain 'gpt-5', which has a price, so the 0 comes from the early exit for
    // Ollama-compatible providers.
    expect(costOf({ providerType: 'vornLocal', modelId: 'gpt-5' })).toBe(0)
    // Every object inherits 'constructor'; only the prices' own keys count.
    expect(prices.getModelPrice('constructor')).toBeNull()
  })

  it.each([
    ['azure', 'my-deployment', 'gpt-5.4-2026-03-05', true],
    ['amazonBedrock', 'eu.anthropic.claude-opus-4-6-v1:0', undefined, true],
    ['openRouter', 'anthropic/claude-opus-5.5', 'claude-opus-5-5', true],
    ['groq', 'openai/gpt-oss-120b', undefined, true],
    ['googleGenerative', 'gemini-3.8-flash', undefined, true],
    ['deepseek', 'deepseek-v4-pro', undefined, true],
    ['openaiCompatible', 'gpt-oss-20b', undefined, false],
    ['openai', 'gpt-imaginary', undefined, false],
  ])('of %s are known by the names that it uses: %s', (providerType, modelId, modelIdInResponse, isKnown) => {
    // Asks only whether there is a cost, so the table outlives a change of prices. The Azure row
    // is priced by its response name, as a deployment's name says nothing about the model.
    expect(costOf({ providerType, modelId, modelIdInResponse }) > 0).toBe(isKnown)
  })

  it('rise for long prompts, and on the day on which their vendor raises them', () => {
    const costs = (modelId: string, providerType: string, promptTokens: number) => useTokenCost().calculateCostFromTokens({ providerType, modelId, promptTokens, completionTokens: 0 }).totalCostInUSD.toFixed(3)
    // The higher price holds for the whole prompt, not just the part above the limit: 50,000
    // tokens at 0.10 a million make 0.005, and 200,000 at 0.50 make 0.100.
    expect([50_000, 200_000].map(count => costs('claude-haiku-5-5', 'anthropic', count))).toEqual(['0.005', '0.100'])
    // Only Date is faked; timers and promises run on as usual.
    vi.useFakeTimers({ toFake: ['Date'] })
    onTestFinished(() => void vi.useRealTimers())
    // setSystemTime returns vi, which is truthy, so && goes on to the cost. The day is taken in
    // UTC.
    expect(['2026-12-31', '2027-01-01'].map(day => vi.setSystemTime(day) && costs('gemini-3.8-flash', 'googleGenerative', 1_000_000))).toEqual(['0.750', '1.500'])
  })

  it('rise at the hours at which most people ask', () => {
    vi.useFakeTimers({ toFake: ['Date'] })
    onTestFinished(() => void vi.useRealTimers())
    // The start of the dear hours belongs to them and the end does not: 01:00:00 costs double,
    // 04:00:00 no longer does.
    const costs = ['00:59:59', '01:00:00', '04:00:00'].map(time => vi.setSystemTime(`2026-12-29T${time}Z`) && costOf({ providerType: 'deepseek', modelId: 'deepseek-v4-pro' }))
    expect(costs.map(cost => cost.toFixed(2))).toEqual(['4.62', '9.24', '4.62'])
    // The clock still stands at 04:00, so the higher price can only come from the time passed in.
    expect(costOf({ providerType: 'deepseek', modelId: 'deepseek-v4-pro', at: new Date('2026-12-29T01:00:00Z') }).toFixed(2), 'of an earlier reply').toBe('9.24')
  })

  it('are others for pictures, and for what the prompt cache keeps for an hour', () => {
    const { calculateCostFromTokens } = useTokenCost()
    // Picture tokens are part of the completion tokens: 1220 − 1120 leaves 100 at the text price,
    // and 1120 are charged at the picture price.
    expect(calculateCostFromTokens({ providerType: 'googleGenerative', modelId: 'gemini-3-pro-image', promptTokens: 0, completionTokens: 1220, pictureTokens: 1120 }).totalCostInUSD).toBeCloseTo((100 * 12 + 1120 * 120) / 1e6, 8)
    // The 2000 kept for an hour are part of the 3000 written. They cost twice the input price, 2 ×
    // 3 = 6, the other 1000 cost 3.75, and no new tokens remain.
    expect(calculateCostFromTokens({ providerType: 'anthropic', modelId: 'claude-sonnet-4-5', promptTokens: 3000, completionTokens: 0, cacheCreationInputTokens: 3000, keptForHourTokens: 2000 }).totalCostInUSD).toBeCloseTo((1000 * 3.75 + 2000 * 6) / 1e6, 8)
  })

  it('take less for what comes out of the prompt cache', () => {
    // The prompt count includes what was read from the cache, so 6025 − 5000 = 1025 tokens pay the
    // full input price.
    const cost = useTokenCost().calculateCostFromTokens({ providerType: 'anthropic', modelId: 'claude-sonnet-4-5', promptTokens: 6025, completionTokens: 100, cacheReadInputTokens: 5000 })
    expect(cost.totalCostInUSD).toBeCloseTo((1025 * 3 + 5000 * 0.3 + 100 * 15) / 1e6, 8)
  })
})
