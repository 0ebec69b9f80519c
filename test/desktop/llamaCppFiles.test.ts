/*
 * Checks the parts of the llama.cpp engine that turn files, names and settings into decisions, by
 * calling their functions directly. All tests share one temporary folder, where each keeps to its
 * own paths, because `write` would replace a file of the same name. `ggufFile` builds small binary
 * model headers for the tests that need real contents; elsewhere four bytes are enough. No engine
 * is started, and the only server is a small HTTP one for the check of busy models.
 */
import type { ServedModel } from '#main/engines/llamacpp/routerPreset.ts'
import { mkdirSync, mkdtempSync, readdirSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { readGGUFHeader } from '#main/engines/llamacpp/ggufHeader.ts'
import { createGGUFMetadataReader } from '#main/engines/llamacpp/ggufMetadata.ts'
import { describeInstalledModel, findModelFiles } from '#main/engines/llamacpp/installedModels.ts'
import { archivesOfBuild, availableVariants, chooseVariant, parseLlamaCppVersion } from '#main/engines/llamacpp/llamaCppBuilds.ts'
import { llamaCppCommand } from '#main/engines/llamacpp/llamaCppCommand.ts'
import { createLlamaCppSettings } from '#main/engines/llamacpp/llamaCppSettings.ts'
import { llamaServer } from '#main/engines/llamacpp/llamaServer.ts'
import { importModelFile } from '#main/engines/llamacpp/modelsImport.ts'
import { removeModelFiles } from '#main/engines/llamacpp/modelsRemoval.ts'
import { presetSection, presetText } from '#main/engines/llamacpp/routerPreset.ts'
import { createConfigStore } from '#main/shell/configStore.ts'
import { addressOf } from '#shared/addresses.ts'
import { sendJson, startStandIn } from '#test/world/standIn.ts'

/**
 * Has only `warn`, so code under test that logged at another level would throw.
 */
const log = { warn: vi.fn() }
const folder = mkdtempSync(join(homedir(), 'llama-files-'))
function write(path: string, content: Uint8Array | string = 'GGUF') {
  mkdirSync(dirname(join(folder, path)), { recursive: true })
  writeFileSync(join(folder, path), content)
  return join(folder, path)
}

/**
 * A typed array uses the byte order of the machine. GGUF is little-endian, so these helpers need a
 * machine of that kind.
 */
const uint32 = (value: number) => Buffer.from(Uint32Array.of(value).buffer)
const uint64 = (value: number) => Buffer.from(BigUint64Array.of(BigInt(value)).buffer)
/**
 * A text is its length in 64 bits, then its bytes. `value.length` counts UTF-16 units and not
 * bytes, so only ASCII texts come out right.
 */
const text = (value: string) => Buffer.concat([uint64(value.length), Buffer.from(value)])
/** Whole numbers get 64 bits, lists hold texts. */
function ggufFile(header: Record<string, string | number | string[]>): Buffer {
  // An entry is its key, the number of its type and its value: 8 is a text, 10 a whole number of
  // 64 bits, and 9 a list, which also states the type and count of its items. The entry `a: 5`
  // takes 8 + 1 bytes for the key, 4 for the type and 8 for the value, 21 in all.
  const entries = Object.entries(header).map(([key, value]) => Buffer.concat([
    text(key),
    ...typeof value === 'string' ? [uint32(8), text(value)] : typeof value === 'number' ? [uint32(10), uint64(value)] : [uint32(9), uint32(8), uint64(value.length), ...value.map(text)],
  ]))
  // The start takes 24 bytes: the magic word, version 3, a count of zero tensors and the count of
  // entries.
  return Buffer.concat([Buffer.from('GGUF'), uint32(3), uint64(0), uint64(entries.length), ...entries])
}

describe('the header of a model', () => {
  // A context length that is absent or 0 becomes 8192. The memory per token is blocks × key-value
  // heads × (key + value length) × 2 bytes: 36 × 8 × 256 × 2 = 147,456. The last row lacks some of
  // these numbers, so its lengths are 4096 / 32 = 128 and its key-value heads equal its 32 heads:
  // 32 × 32 × 256 × 2 = 524,288. A pooling type that is no number is ignored, and `rank` does not
  // make a model an embedding one.
  it.each([
    [{ 'general.architecture': 'llama', 'llama.context_length': 131072 }, { maxContextSize: 131072, architecture: 'llama', isEmbedding: false }],
    [{ 'llama.context_length': 4096 }, { maxContextSize: 4096, isEmbedding: false }],
    [{ 'general.architecture': 'bert', 'bert.context_length': 0, 'bert.pooling_type': 2 }, { maxContextSize: 8192, architecture: 'bert', isEmbedding: true, poolingType: 'cls' }],
    [{ 'general.architecture': 'bert', 'bert.pooling_type': 'length' }, { maxContextSize: 8192, architecture: 'bert', isEmbedding: true }],
    [{ 'general.architecture': 'qwen3', 'qwen3.pooling_type': 3 }, { maxContextSize: 8192, architecture: 'qwen3', isEmbedding: true, poolingType: 'last' }],
    [{ 'general.architecture': 'qwen3', 'qwen3.pooling_type': 4 }, { maxContextSize: 8192, architecture: 'qwen3', isEmbedding: false, poolingType: 'rank' }],
    [{ 'general.architecture': 'qwen3', 'qwen3.block_count': 36, 'qwen3.embedding_length': 2560, 'qwen3.attention.head_count': 32, 'qwen3.attention.head_count_kv': 8, 'qwen3.attention.key_length': 128, 'qwen3.attention.value_length': 128 }, { maxContextSize: 8192, architecture: 'qwen3', isEmbedding: false, bytesPerToken: 147_456 }],
    [{ 'general.architecture': 'llama', 'llama.block_count': 32, 'llama.embedding_length': 4096, 'llama.attention.head_count': 32 }, { maxContextSize: 8192, architecture: 'llama', isEmbedding: false, bytesPerToken: 524_288 }],
  ])('%j tells what it can do', async (header, expected) => {
    expect(await createGGUFMetadataReader({ log })(write('header.gguf', ggufFile(header)))).toEqual(expected)
  })

  it('is read beyond its words, and damage is an error', async () => {
    // The list takes about 1.4 MB and comes before the template, so the reader has to pass over
    // all of it, and leaves it out of its result. The cut at 1,200,000 bytes below falls inside
    // the list.
    const bytes = ggufFile({ 'tokenizer.ggml.tokens': Array.from({ length: 80_000 }, (_, index) => `word ${index}`), 'tokenizer.chat_template': '{{ messages }}' })
    expect(await readGGUFHeader(write('words.gguf', bytes))).toEqual({ 'tokenizer.chat_template': '{{ messages }}' })
    await expect(readGGUFHeader(write('cut.gguf', bytes.subarray(0, 1_200_000)))).rejects.toThrow('The file is damaged')
    // This file is complete, but its two texts hold 80 million bytes together, which must be
    // refused like damage. The name hides the helper `text` only inside this test.
    const text = 'x'.repeat(40_000_000)
    await expect(readGGUFHeader(write('bomb.gguf', ggufFile({ a: text, b: text })))).rejects.toThrow('The file is damaged')
    // Without the magic word there is no header to read. Unlike `readGGUFHeader`, the metadata
    // reader then falls back to its defaults instead of throwing.
    expect(await createGGUFMetadataReader({ log })(write('other.gguf', 'text'.repeat(99)))).toEqual({ maxContextSize: 8192, isEmbedding: false })
  })
})

it('lists each model once, with what lies beside it', async () => {
  const models = join(folder, 'models')
  write('models/Llama-3.2-3B-Instruct-Q4_K_M.gguf')
  write('models/org/repo/file-4bit-q8_0.GGUF')
  write('models/org/repo/file-4bit-q8_0.GGUF.jinja')
  write('models/org/repo/mmproj-F16.gguf')
  // The two parts are one model, listed under the name of the first. Its size is the sum, 2 × 4
  // bytes, which the check against a single file confirms.
  write('models/parts/m-00001-of-00002.gguf')
  write('models/parts/m-00002-of-00002.gguf')
  write('models/hub/models--acme--tiny-7b/snapshots/c3b0/sub/m.gguf')
  // Both links lead nowhere, but differently. The folder that should hold `gone` exists, so that
  // file is really gone. The folder `disk` does not exist, so its model counts as away and may
  // come back.
  symlinkSync(join(folder, 'gone'), join(models, 'dangling.gguf'))
  symlinkSync(join(folder, 'disk/taken-out.gguf'), join(models, 'org/away.gguf'))
  // A second way to the same folder. Its model must not be listed again under an id that begins
  // with `again/`.
  symlinkSync(join(models, 'org'), join(models, 'again'))
  const { models: listed, awayIds } = await findModelFiles(models, log)
  // Sorted so that the checks by index do not depend on the order in which folders are read.
  // Capitals come first in this comparison.
  const found = listed.sort((one, other) => one.id < other.id ? -1 : 1)
  expect(found.map(model => describeInstalledModel(model, false)).map(({ id, mmprojPath, metadata: { label, details } }) => [id, label, details.parameterSize, details.quantizationLevel, mmprojPath])).toEqual([
    ['Llama-3.2-3B-Instruct-Q4_K_M.gguf', 'Llama-3.2-3B-Instruct-Q4_K_M.gguf', '3B', 'Q4_K_M', undefined],
    ['hub/models--acme--tiny-7b/snapshots/c3b0/sub/m.gguf', 'm.gguf (acme/tiny-7b)', '7B', undefined, undefined],
    ['org/repo/file-4bit-q8_0.GGUF', 'file-4bit-q8_0.GGUF', undefined, 'Q8_0', join(models, 'org/repo/mmproj-F16.gguf')],
    ['parts/m-00001-of-00002.gguf', 'm-00001-of-00002.gguf', undefined, undefined, undefined],
  ])
  expect(found[2]!.chatTemplatePath).toBe(join(models, 'org/repo/file-4bit-q8_0.GGUF.jinja'))
  expect(found[3]!.size).toBe(2 * found[0]!.size)
  expect(awayIds).toEqual(['org/away.gguf'])
})

it('imports a model with the projector that fits it, and removes both', async () => {
  const models = join(folder, 'imports')
  write('imports/other.gguf')
  // Comes first by name but does not fit: its 4096 differs from the model's embedding length of
  // 2560, which mmproj-b shares.
  write('own/mmproj-a.gguf', ggufFile({ 'general.architecture': 'clip', 'clip.vision.projection_dim': 4096 }))
  const fitting = write('own/mmproj-b.gguf', ggufFile({ 'general.architecture': 'clip', 'clip.vision.projection_dim': 2560 }))
  const model = write('own/sees.gguf', ggufFile({ 'general.architecture': 'qwen3vl', 'qwen3vl.embedding_length': 2560 }))
  const bring = async () => (await importModelFile(model, { folder: models, log })).outcome
  expect([await bring(), await bring()]).toEqual(['imported', 'unchanged'])
  // The projector's real path is the original file, so the import makes a link and no copy.
  // other.gguf lies in the same folder and must not be given that projector.
  const projectors = (await findModelFiles(models, log)).models.map(({ id, mmprojPath }) => [id, mmprojPath && realpathSync(mmprojPath)])
  expect(Object.fromEntries(projectors)).toEqual({ 'other.gguf': undefined, 'sees.gguf': fitting })
  await removeModelFiles(join(models, 'sees.gguf'), { modelsFolder: models })
  expect(readdirSync(models)).toEqual(['other.gguf'])
  // A projector alone is no model, so importing one is refused with a hint.
  await expect(importModelFile(fitting, { folder: models, log })).rejects.toThrow('import that one')
})

it('writes down how each model is loaded', () => {
  const model = { size: 1, modifiedAt: new Date(), version: '' }
  const sections = [
    { ...model, id: 'chat.gguf', path: '/m/chat.gguf', mmprojPath: '/m/mmproj.gguf', chatTemplatePath: '/m/chat.gguf.jinja', contextSize: 32768 },
    { ...model, id: 'e5.gguf', path: '/m/e5.gguf', chatTemplatePath: '/m/e5.gguf.jinja', contextSize: 8192, embedding: { architecture: 'llama-embed' } },
    { ...model, id: 'bert.gguf', path: '/m/bert.gguf', embedding: { architecture: 'bert', poolingType: 'cls' } },
  ] satisfies ServedModel[]
  // A chat model lists only what differs from the shared section `[*]`, such as its own `c`.
  // Embedding models turn jinja off, even e5.gguf, which has a template file, and take one request
  // at a time. Without a pooling type they get `mean`. The context size of e5.gguf, 8192, becomes
  // its `b` and `ub`; bert.gguf has none and gets `ub = 2048`.
  expect(presetText(sections.map(presetSection), 3)).toBe(`version = 1

[*]
c = 8192
np = 3
jinja = true
cache-ram = 2048

[chat.gguf]
model = /m/chat.gguf
mmproj = /m/mmproj.gguf
c = 32768
chat-template-file = /m/chat.gguf.jinja

[e5.gguf]
model = /m/e5.gguf
jinja = false
np = 1
embedding = true
pooling = mean
b = 8192
ub = 8192

[bert.gguf]
model = /m/bert.gguf
jinja = false
np = 1
embedding = true
pooling = cls
ub = 2048`)
})

// Unset, the idle time is 600 seconds, and 0 minutes become 1 second. Capturing logs drops the
// limit on verbosity. Of several origins only the first is passed on, trimmed, and the access for
// the web app puts that address in its place.
it.each([
  [{}, '--host 127.0.0.1 --sleep-idle-seconds 600 --cors-origins localhost --log-verbosity 1'],
  [{ keepAliveTimeoutMinutes: 0, enableNetworkAccess: true, captureServiceLogs: true }, '--host 0.0.0.0 --sleep-idle-seconds 1 --cors-origins localhost'],
  [{ allowedNetworkOrigins: ' https://a.test,https://b.test' }, '--host 127.0.0.1 --sleep-idle-seconds 600 --cors-origins https://a.test --log-verbosity 1'],
  [{ allowedNetworkOrigins: 'https://a.test', allowZideZareziAccess: true }, `--host 127.0.0.1 --sleep-idle-seconds 600 --cors-origins ${addressOf('webApp')} --log-verbosity 1`],
])('starts the server with the settings %j', (settings, expected) => {
  const store = createConfigStore({ path: join(folder, `${crypto.randomUUID()}.json`), log })
  // Names are trimmed, so `A ` arrives as `A`, with its number as a text. The second name is empty
  // after trimming and is dropped.
  store.set('llamacppService', { ...settings, advancedServiceConfigs: { 'A ': 1, ' ': 2 } })
  const { args, env } = llamaCppCommand(createLlamaCppSettings({ store, userDataPath: folder }).read(), { presetPath: 'p.ini', cacheFolder: 'cache', log })
  // Cuts out everything from the port to `--no-webui`, which the rows do not check.
  expect(args.join(' ').replace(/ --port.*--no-webui/, '')).toBe(expected)
  expect(env).toMatchObject({ LLAMA_CACHE: 'cache', A: '1' })
  expect(env).not.toHaveProperty(' ')
})

it.each(['/slots', '/v1/models'])('takes a model for busy when %s is not answered in time', async (silent) => {
  // For the silent path the handler does nothing, so that request stays open until the caller
  // gives up. A model whose state cannot be learned must count as busy, or it could be unloaded in
  // the middle of a reply.
  const { address, stop } = await startStandIn(({ path }, response) => path.startsWith(silent) || sendJson(response, { data: [{ id: 'm', status: { value: 'loaded' } }] }))
  onTestFinished(stop)
  expect(await llamaServer(Number(new URL(address).port)).findBusyModels(['m'])).toEqual(new Set(['m']))
})

describe('a build', () => {
  const names = [
    ...['macos-arm64.tar.gz', 'macos-x64.tar.gz', 'ubuntu-arm64.tar.gz', 'ubuntu-vulkan-x64.tar.gz', 'ubuntu-x64.tar.gz', 'win-cpu-arm64.zip', 'win-cpu-x64.zip', 'win-cuda-12.4-x64.zip', 'win-cuda-13.5-arm64.zip', 'win-cuda-13.5-x64.zip', 'win-opencl-adreno-arm64.zip', 'win-rocm-10.0-x64.zip', 'win-sycl-x64.zip', 'win-vulkan-x64.zip'].map(end => `llama-b9-bin-${end}`),
    ...['12.4-x64', '13.5-x64', '13.5-arm64'].map(end => `cudart-llama-bin-win-cuda-${end}.zip`),
  ]
  const build = (without?: string) => ({ tag_name: 'b9', assets: names.filter(name => name !== without).map(name => ({ name, browser_download_url: '' })) })
  // Shortens the names for comparison, so `cudart-llama-bin-win-cuda-13.5-x64.zip` becomes
  // `cudart-win-cuda-13.5-x64`. Several archives of one variant are joined by a comma, and a
  // variant without a build stays undefined.
  const archives = (platform: string, arch: string, without?: string) =>
    availableVariants({ platform, arch }).map(variant => archivesOfBuild(build(without), variant, { platform, arch })?.map(({ name }) => name.replace(/^llama-b9-bin-|llama-bin-|\.(?:zip|tar\.gz)$/g, '')).join())

  it.each([
    ['linux', 'x64', ['ubuntu-x64', 'ubuntu-vulkan-x64']],
    ['darwin', 'arm64', ['macos-arm64']],
    ['darwin', 'x64', ['macos-x64']],
    ['win32', 'arm64', ['win-cpu-arm64', 'win-cuda-13.5-arm64,cudart-win-cuda-13.5-arm64', 'win-opencl-adreno-arm64']],
    ['win32', 'x64', ['win-cpu-x64', 'win-cuda-12.4-x64,cudart-win-cuda-12.4-x64', 'win-cuda-13.5-x64,cudart-win-cuda-13.5-x64', 'win-vulkan-x64', 'win-rocm-10.0-x64', 'win-sycl-x64']],
  ])('has an archive for each variant of %s on %s', (platform, arch, expected) => expect(archives(platform, arch)).toEqual(expected))

  // Index 2 is the CUDA 13.5 variant. Its server archive is still offered, but it is of no use
  // without the libraries.
  it('without its CUDA libraries counts as none', () => expect(archives('win32', 'x64', 'cudart-llama-bin-win-cuda-13.5-x64.zip')[2]).toBe(undefined))

  // The first wish that the machine can run wins, and undefined ones are passed over. `cuda-13.1`
  // gives `cuda-13.3`, so the major version is enough. When no wish fits, `cpu` is the answer.
  it.each([
    [['vulkan', 'cpu'], 'linux', 'vulkan'],
    [[undefined, 'cuda-13.1'], 'win32', 'cuda-13.3'],
    [['vulkan'], 'darwin', 'cpu'],
    [[undefined], 'linux', 'cpu'],
  ])('of the wishes %j gives %s the one that it can run: %s', (wishes, platform, expected) => expect(chooseVariant(wishes, { platform, arch: 'x64' }, log)).toBe(expected))

  // A build number is preferred and gets a `b` in front, even when a version such as 0.7.0 stands
  // before it. Otherwise a version of three parts is taken without its suffix, and a bare `12` is
  // not enough for either.
  it.each([
    ['version: 0.7.0 (build 11669, commit Debian)', 'b11669'],
    ['version: 6123 (abc1234)', 'b6123'],
    ['server 1.2.3-rc', '1.2.3'],
    ['Version: 12', undefined],
  ])('tells its version by "%s"', (output, expected) => expect(parseLlamaCppVersion(output)).toBe(expected))
})
