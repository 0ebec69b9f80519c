/*
 * Checks how model lists are fetched, read, completed and merged, mostly against a local HTTP
 * server that stands in for the vendors. Each test first fills `answers`, which the server looks
 * up by path at the moment of a request, then calls a fetch function with the shared `request` or
 * an endpoint built from the server's address. What the server recorded shows which paths and
 * headers were really sent. Tests of inference, merging and Bedrock's reading call their functions
 * directly with plain data.
 */
import type { StandIn } from '#test/world/standIn.ts'
import type { ModelListRequest } from './modelListRequest.ts'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { sendJson, startStandIn } from '#test/world/standIn.ts'
import { readBedrockModels } from './bedrockModels.ts'
import { fetchAnthropicModels, fetchDeepSeekModels, fetchGoogleModels, fetchOpenAIModels, fetchXaiModels } from './hostedVendorModels.ts'
import { inferModelPurposes } from './inferModelPurposes.ts'
import { listProviderModels } from './listProviderModels.ts'
import { fetchLmStudioModels } from './localServerModels.ts'
import { mergeProviderModels } from './mergeProviderModels.ts'
import { fetchOllamaModels } from './ollamaModels.ts'
import { fetchOpenAICompatibleModels } from './openAICompatibleModels.ts'
import { fetchOpenRouterModels } from './openRouterModels.ts'

/** Answers by path; a path without an answer is unknown. */
let answers: Record<string, unknown>
/**
 * Started anew before each test and stopped after it, so a test that looks at the recorded
 * requests sees only its own.
 */
let server: StandIn
let request: ModelListRequest

beforeEach(async () => {
  server = await startStandIn(({ path }, response) => {
    // The base only makes the relative path parseable. Taking the pathname drops the query, so
    // `/v1/models?limit=1000` is answered by the entry for `/v1/models`.
    const answer = answers[new URL(path, 'http://x').pathname]
    // The type of an answer decides how it is sent: a string goes out as the raw body, for pages
    // and broken JSON, a number becomes the status of an empty object, and anything else is sent
    // as JSON.
    if (typeof answer === 'string')
      response.end(answer)
    else if (typeof answer === 'number')
      sendJson(response, {}, answer)
    else
      sendJson(response, answer ?? {}, answer ? 200 : 404)
  })
  request = { endpoint: `${server.address}/v1`, token: 'key' }
})
afterEach(() => server.stop())

// Rows of the first table hold a title, the fetch function, the answers by path and the complete
// list expected. Some leave a path unanswered on purpose: xAI's video list gets a 404, and the
// other two lists must still come through. Google's `aqa` offers only `generateAnswer`, which
// yields no purpose, so it has to be missing from the result.
describe('the models of a vendor', () => {
  it.each([
    ['OpenAI compatible', fetchOpenAICompatibleModels, {
      '/v1/models': { data: [{ id: 'chat' }, { id: 'bge-m3' }, { model: 'embed', vorn_model: { endpointFamilies: ['openai.embeddings'] }, meta: { n_ctx_train: '512' } }] },
    }, [
      { id: 'chat', label: 'chat', purpose: { text: true, streaming: true } },
      { id: 'bge-m3', label: 'bge-m3', purpose: { embedding: true, streaming: false } },
      { id: 'embed', label: 'embed', purpose: { embedding: true, streaming: false }, maxContextSize: 512 },
    ]],
    ['OpenAI, without those that nobody can talk to', fetchOpenAIModels, {
      '/v1/models': { data: ['gpt-6-sol', 'gpt-image-2', 'sora-2', 'tts-1', 'gpt-4o-transcribe', 'omni-moderation-latest', 'gpt-realtime'].map(id => ({ id })) },
    }, [
      { id: 'gpt-6-sol', label: 'gpt-6-sol', purpose: { text: true, streaming: true } },
      { id: 'gpt-image-2', label: 'gpt-image-2', purpose: { image: true } },
      { id: 'sora-2', label: 'sora-2', purpose: { video: true } },
    ]],
    ['Anthropic', fetchAnthropicModels, {
      '/v1/models': { data: [{ id: 'c', display_name: 'C\t1', capabilities: { thinking: { types: { adaptive: { supported: true } } } } }] },
    }, [{ id: 'c', label: 'C1', purpose: { text: true, streaming: true, vision: true, thinking: true } }]],
    ['Google', fetchGoogleModels, {
      '/v1/models': { models: [{ name: 'models/g', displayName: 'G', thinking: true, supportedGenerationMethods: ['generateContent'] }, { name: 'models/gemini-omni-1.2-flash', supportedGenerationMethods: ['generateContent'] }, { name: 'models/aqa', supportedGenerationMethods: ['generateAnswer'] }] },
    }, [
      { id: 'g', label: 'G', purpose: { thinking: true, text: true, streaming: true, vision: true } },
      { id: 'gemini-omni-1.2-flash', label: 'gemini-omni-1.2-flash', purpose: { thinking: false, video: true } },
    ]],
    ['OpenRouter, one of whose lists fails', fetchOpenRouterModels, {
      '/v1/models': { data: [{ id: 'both', architecture: { modality: 'text->text' } }, { id: 'flux', architecture: { input_modalities: ['text', 'image'], output_modalities: ['image'] } }] },
      '/v1/videos/models': { data: [{ id: 'both', name: 'Both' }] },
    }, [{ id: 'both', label: 'Both', purpose: { text: true, video: true } }, { id: 'flux', label: 'flux', purpose: { image: true } }]],
    ['xAI', fetchXaiModels, {
      '/v1/language-models': { models: [{ id: 'grok', input_modalities: ['text'], output_modalities: ['text'], aliases: ['Grok'] }] },
      '/v1/image-generation-models': { data: [{ id: 'painter' }, { id: ' ' }] },
    }, [
      { id: 'grok', label: 'Grok', purpose: { text: true, streaming: true } },
      { id: 'painter', label: 'painter', purpose: { image: true } },
    ]],
    ['LM Studio', fetchLmStudioModels, {
      '/v1/models': { models: [{ loaded_instances: [{ id: 'loaded' }] }, { size: 1 }, { key: 'seer', type: 'llm', max_context_length: 8192, capabilities: { vision: true, trained_for_tool_use: true } }, { key: 'thinker', type: 'llm', capabilities: { reasoning: { allowed_options: ['off', 'on', 'low'] } } }, { key: 'finder', type: 'embedding' }] },
    }, [
      { id: 'loaded', label: 'loaded', purpose: { text: true, streaming: true } },
      { id: 'seer', label: 'seer', purpose: { text: true, streaming: true, vision: true, tools: true }, maxContextSize: 8192 },
      { id: 'thinker', label: 'thinker', purpose: { text: true, streaming: true, thinking: true }, supportedReasoningEfforts: ['none', 'low'] },
      { id: 'finder', label: 'finder', purpose: { embedding: true, streaming: false } },
    ]],
  ])('are read from %s', async (_, fetchModels, given, expected) => {
    answers = given
    // Compares the whole entries, so a purpose too many fails as well; only fields that are
    // undefined are passed over.
    expect(await fetchModels(request)).toEqual(expected)
  })

  it.each([
    ['a web page', '<!doctype html><p>Login', 'web page'],
    ['a wrong key', 401, 'API key'],
    ['too many requests', 429, 'Try again'],
    ['half an answer', '{"data": [', 'cannot be read'],
    ['an empty model id', { data: [{ id: 'm' }, { id: ' ' }] }, 'Models response contained an invalid model ID.'],
    ['no list', { data: {} }, 'Models response did not contain a data array.'],
  ])('fail clearly on %s', async (_, answer, message) => {
    answers = { '/v1/models': answer }
    // A string given to `toThrow` needs to be only a part of the message, so the table holds just
    // the telling words.
    await expect(fetchOpenAICompatibleModels(request)).rejects.toThrow(message)
  })

  it('are not said to need another key where the network blocks the vendor', async () => {
    // The 403 comes with a web page in place of JSON, which is what tells a blocked network from a
    // refused key. The response is made inside the function because a body can be read only once.
    const fetchFn = async () => new Response('<html>Blocked', { status: 403 })
    await expect(fetchOpenAICompatibleModels({ ...request, fetchFn })).rejects.toThrow('your network blocks')
  })

  it('of OpenRouter, which everybody may read, are refused to a wrong key', async () => {
    // The list itself is answered with success here, so the wrong key shows only in the 401 of
    // `/v1/key`; without asking there, the fetch would pass.
    answers = { '/v1/models': { data: [{ id: 'both' }] }, '/v1/key': 401 }
    await expect(fetchOpenRouterModels(request)).rejects.toThrow('API key')
  })

  it.each([fetchAnthropicModels, fetchGoogleModels, fetchXaiModels])('are not said to be none when the vendor does not answer: %o', async (fetchModels) => {
    // xAI does not ask for `/v1/models`: its three paths find no answer and get a 404 each. As all
    // of its lists fail, it has to throw like the others.
    answers = { '/v1/models': 503 }
    await expect(fetchModels(request)).rejects.toThrow()
  })

  it('are asked for with the user\'s own header in place of ours', async () => {
    answers = { '/v1/models': { data: [] } }
    await fetchOpenAICompatibleModels({ ...request, headers: { authorization: 'Basic mine' } })
    // `request` also carries the token `key`, so this proves that the user's header replaces the
    // one made from it.
    expect(server.requests[0]!.headers.authorization).toBe('Basic mine')
  })

  it('are not asked for without the key that they need', async () => {
    answers = {}
    // A token of one space counts as no key, since it is blank once trimmed.
    for (const fetchModels of [fetchAnthropicModels, fetchGoogleModels, fetchDeepSeekModels, fetchXaiModels])
      expect(await fetchModels({ ...request, token: ' ' })).toEqual([])
    // Empty results alone would not show that the vendors were left in peace; the empty record of
    // requests does.
    expect(server.requests).toEqual([])
  })

  it('come from Bedrock by profile and on demand, without those for videos', () => {
    // The id serves for the ARN and, in capitals, for the name, so the labels expected below show
    // that they come from `modelName`.
    const model = (modelId: string, inferenceType: string, output = 'TEXT') => ({
      modelId,
      modelArn: `arn:aws:bedrock:us-east-1::foundation-model/${modelId}`,
      modelName: modelId.toUpperCase(),
      outputModalities: [output],
      inputModalities: ['TEXT'],
      modelLifecycle: { status: 'ACTIVE' },
      inferenceTypesSupported: [inferenceType],
    })
    const models = { modelSummaries: [model('a', 'INFERENCE_PROFILE'), model('b', 'ON_DEMAND'), model('film', 'ON_DEMAND', 'VIDEO')] }
    // The ARN names another region than the model's own, `us-west-2` against `us-east-1`, so the
    // two can meet only by their last part, `a`.
    const profiles = { inferenceProfileSummaries: [{ inferenceProfileId: 'us.a', status: 'ACTIVE', type: 'SYSTEM_DEFINED', models: [{ modelArn: 'arn:aws:bedrock:us-west-2::foundation-model/a' }] }] }
    // `a` is missing under its plain id because it cannot be called on demand, and `film` because
    // it makes videos. Profiles come before the models on demand.
    expect(readBedrockModels(models, profiles).map(({ id, label }) => [id, label])).toEqual([['us.a', 'A'], ['b', 'B']])
  })
})

it('lists an Ollama server by its older path, with the token out of the address', async () => {
  // Only `/tags` is known, so the first try at `/api/tags` gets a 404 and the older path must
  // follow.
  answers = { '/tags': { models: [{ name: 'qwen3:4b', details: { parameter_size: '4B' } }] } }
  const endpoint = `${server.address}?token=abc`
  expect(await fetchOllamaModels(endpoint)).toMatchObject({ value: { baseURL: server.address } })
  // Checked before the second listing, which sends further requests to the same server and would
  // lengthen the record.
  expect(server.requests.map(({ path, headers }) => [path, headers.authorization])).toEqual([['/api/tags', 'Bearer abc'], ['/tags', 'Bearer abc']])
  const listed = await listProviderModels({ id: 'r', providerId: 'vornRemote', models: null, extras: { inferenceEndpoint: endpoint } })
  // This server does not say what its model can do, and `tools` is still expected. The id is
  // prefixed with that of the provider, giving `r::qwen3:4b`.
  expect(listed).toMatchObject({ value: [{ providerSpecificId: 'r::qwen3:4b', metadata: { purpose: { tools: true, streaming: true }, details: { parameterSize: '4B' } } }] })
})

it('believes an Ollama server that says what its models can do', async () => {
  answers = { '/api/tags': { models: [{ name: 'qwen3.6:9b', capabilities: ['completion', 'vision', 'thinking'], details: { context_length: 262144 } }, { name: 'finder', capabilities: ['embedding'] }] } }
  const listed = await listProviderModels({ id: 'r', providerId: 'ollamaRemote', models: null, extras: { inferenceEndpoint: server.address } })
  // With capabilities given, nothing is guessed on top: `tools` must be absent from the first
  // model, unlike in the test before. `completion` turns into `text`, and the context length is
  // passed on as it is.
  expect(listed.unwrap().map(({ metadata: { purpose, maxContextSize } }) => [purpose, maxContextSize])).toEqual([
    [{ text: true, vision: true, thinking: true, streaming: true }, 262144],
    [{ embedding: true, streaming: false }, undefined],
  ])
})

it('takes from the catalogue what the list of the CLI proxy leaves out', async () => {
  // The answer holds little more than an id, so the name, the purposes and the context size
  // expected below must have another source.
  answers = { '/v1/models': { data: [{ id: 'claude-opus-5-5', object: 'model', owned_by: 'anthropic' }] } }
  const listed = await listProviderModels({ id: 'r', providerId: 'zivuCliProxy-claude', models: null, extras: { inferenceEndpoint: server.address } })
  expect(listed).toMatchObject({ value: [{ name: 'Claude Opus 5.5', metadata: { purpose: { vision: true, tools: true, thinking: true }, maxContextSize: 1_000_000 } }] })
})

// The ids carry what vendors and routes add to a name: a date at the end, a vendor before the
// slash with `:beta` behind, or a region in front and a version behind. `my-embedder` is known by
// its name alone, and `plain` fits no name pattern and ends as streaming text.
it.each([
  ['openai', 'gpt-5', { text: true, thinking: true, tools: true }],
  ['openai', 'gpt-6.1-sol-2026-11-02', { text: true, thinking: true, tools: true, vision: true }],
  ['openRouter', 'anthropic/claude-opus-5.5:beta', { thinking: true, tools: true, vision: true }],
  ['amazonBedrock', 'eu.anthropic.claude-sonnet-4-5-20250929-v1:0', { thinking: true, tools: true }],
  ['openaiCompatible', 'my-embedder', { embedding: true, streaming: false }],
  ['openaiCompatible', 'plain', { text: true, streaming: true }],
])('knows what %s\'s model %s is for', (vendorId, id, expected) => {
  // Matches loosely, so further purposes may be found without failing the test.
  expect(inferModelPurposes([{ id, label: id }], vendorId)[0]!.purpose).toMatchObject(expected)
})

it('keeps chosen models that are gone only when asked, the user\'s own always', () => {
  const entry = (id: string, more = {}) => ({ id, label: id, ...more })
  // `a` is in both lists with different purposes, `b` is only offered, `gone` is only chosen, and
  // `own` is only chosen but marked as the user's.
  const lists = { availableModels: [entry('a', { purpose: { image: true } }), entry('b')], selectedModels: [entry('a', { label: 'Mine', purpose: { text: true } }), entry('gone'), entry('own', { isCustom: true })] }
  const idsOf = (options = {}) => mergeProviderModels({ ...lists, ...options }).availableModels.map(({ id }) => id)
  expect(idsOf()).toEqual(['a', 'b', 'gone', 'own'])
  expect(idsOf({ preserveMissingSelectedModels: false })).toEqual(['a', 'b', 'own'])
  // The user's label stays, but the purpose is the vendor's whole: `text` from the chosen entry
  // must not be mixed into it.
  expect(mergeProviderModels({ ...lists, preferAvailableMediaPurpose: true }).availableModels[0]).toEqual({ id: 'a', label: 'Mine', purpose: { image: true } })
  // Only the vendor knows which pictures a video may begin with.
  expect(mergeProviderModels({ ...lists, availableModels: [entry('a', { frameImages: ['first_frame'] })] }).selectedModels[0]).toMatchObject({ label: 'Mine', frameImages: ['first_frame'] })
})
