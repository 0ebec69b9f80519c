/*
 * Checks the decisions around the engine that need no running process: which archives a machine
 * gets, which variant suits its graphics card, where the program and the models lie, and what
 * environment the engine is started with. Machine, command output and inherited variables are
 * passed in as plain values, so that each platform can be tested on any other.
 */
import { describe, expect, it } from 'vitest'
import { archiveNames, jetPackOf, localAIProgram, parseLocalAIVersion } from '#main/engines/localai/installLocalAI.ts'
import { ollamaModelsPath } from '#main/engines/localai/localAI.ts'
import { localAIEnvironment } from '#main/engines/localai/localAIEnvironment.ts'
import { chooseVariant } from '#main/engines/localai/localAIVariants.ts'
import { addressOf } from '#shared/addresses.ts'

const log = { info: () => {}, warn: () => {} }

describe('the build for a machine', () => {
  // A wish is met only where it fits. Asked for `rocm`, Linux on arm64 gets the JetPack archive
  // instead of a ROCm one, and macOS has a single archive for everything.
  it.each([
    ['linux', 'x64', 'cpu', ['ollama-linux-amd64.tar.zst']],
    ['linux', 'x64', 'rocm', ['ollama-linux-amd64.tar.zst', 'ollama-linux-amd64-rocm.tar.zst']],
    ['linux', 'arm64', 'rocm', ['ollama-linux-arm64.tar.zst', 'ollama-linux-arm64-jetpack5.tar.zst']],
    ['win32', 'x64', 'rocm', ['ollama-windows-amd64.zip', 'ollama-windows-amd64-rocm.zip']],
    ['win32', 'arm64', undefined, ['ollama-windows-arm64.zip']],
    ['darwin', 'arm64', 'rocm', ['ollama-darwin.tgz']],
  ] as const)('%s on %s, asked for %s, needs %j', async (platform, arch, wish, names) => {
    const variant = await chooseVariant(wish, { machine: { platform, arch, release: '' }, log })
    const jetPack = platform === 'linux' && arch === 'arm64' ? jetPackOf('# R35 (release), REVISION: 4.1', log) : undefined
    expect(archiveNames(variant, { platform, arch }, jetPack)).toEqual(names)
  })

  // The keys are whole command lines and the values what they print. On WSL `nvidia-smi` must name
  // a real CUDA version, while on plain Linux it is enough that it runs. `lspci` also succeeds
  // without finding a card, so its empty output counts as none.
  it.each([
    ['4.4.0-19041-Microsoft', { 'nvidia-smi': 'CUDA Version: 12.4' }, 'cpu'],
    ['5.15.1-microsoft-standard-WSL2', { 'nvidia-smi': 'CUDA Version: N/A' }, 'cpu'],
    ['5.15.1-microsoft-standard-WSL2', { 'nvidia-smi': 'CUDA Version: 12.4' }, 'cuda'],
    ['6.1', { 'nvidia-smi': '' }, 'cuda'],
    ['6.1', { 'lspci -d 1002:': 'Advanced Micro Devices, Inc. [AMD/ATI]' }, 'rocm'],
    ['6.1', { 'lshw -c display -numeric -disable network': 'vendor: NVIDIA Corporation [10DE]' }, 'cuda'],
    ['6.1', { 'lspci -d 10de:': '' }, 'cpu'],
  ] as [string, Record<string, string>, string][])('linux %s with %j takes "%3$s"', async (release, answers, expected) => {
    const runCommand = async (command: string, args: string[]) => {
      // A command that the row does not list fails like a program that is not installed.
      const stdout = answers[[command, ...args].join(' ')]
      if (stdout === undefined)
        throw new Error('not found')
      return { stdout, stderr: '' }
    }
    expect(await chooseVariant(undefined, { machine: { platform: 'linux', arch: 'x64', release }, runCommand, log })).toBe(expected)
  })

  it.each([
    ['linux', '/data/bin/vorn-local-studio'],
    ['darwin', '/data/vorn-local-studio'],
    ['win32', '/data/vorn-local-studio.exe'],
  ])('lies on %s at %s', (platform, path) => expect(localAIProgram('/data', { platform })).toBe(path))

  // When both versions are printed, the client's wins, since the other belongs to the server that
  // happens to be running: 0.34.0 and not 0.30.1.
  it.each([
    ['ollama version is 0.30.1\nWarning: client version is 0.34.0', '0.34.0'],
    ['ollama version is 0.34.0', '0.34.0'],
    ['nothing', undefined],
  ])('tells its version by "%s"', (output, version) => expect(parseLocalAIVersion(output)).toBe(version))
})

// Just the variables named in a row are compared. An origin already in the list is not added
// twice. The user's own variables may replace the cache type but not the number of parallel chats,
// where 3 stands against their 9, and their library path goes before the inherited one.
it.each([
  [{}, {}, { OLLAMA_HOST: '127.0.0.1:5', OLLAMA_KV_CACHE_TYPE: 'q8_0', OLLAMA_NUM_PARALLEL: '3', OLLAMA_ORIGINS: '', OLLAMA_MODELS: '/m', PATH: '/bin' }],
  [{ enableNetworkAccess: true, maxParallelChats: 1 }, {}, { OLLAMA_HOST: '0.0.0.0:5', OLLAMA_NUM_PARALLEL: '1' }],
  [{ allowedNetworkOrigins: 'https://a.test, https://b.test', allowZideZareziAccess: true }, {}, { OLLAMA_ORIGINS: `https://a.test,https://b.test,${addressOf('webApp')}` }],
  [{ allowedNetworkOrigins: addressOf('webApp'), allowZideZareziAccess: true }, {}, { OLLAMA_ORIGINS: addressOf('webApp') }],
  [{ advancedServiceConfigs: { OLLAMA_KV_CACHE_TYPE: 'f16', OLLAMA_NUM_PARALLEL: '9', LD_LIBRARY_PATH: '/mine' } }, { LD_LIBRARY_PATH: '/theirs' }, { OLLAMA_KV_CACHE_TYPE: 'f16', OLLAMA_NUM_PARALLEL: '3', LD_LIBRARY_PATH: '/mine:/theirs' }],
  [{ advancedServiceConfigs: { LD_LIBRARY_PATH: '/mine' } }, {}, { LD_LIBRARY_PATH: '/mine' }],
])('with the settings %j the engine is told what holds', (config, inherited, expected) => {
  expect(localAIEnvironment(config, { port: 5, modelsPath: '/m', inherited: { PATH: '/bin', ...inherited }, platform: 'linux' })).toMatchObject(expected)
})

// On Linux the default is the folder of the system service and not one in the home folder;
// `OLLAMA_MODELS` goes before either.
it.each([
  ['linux', {}, '/usr/share/ollama/.ollama/models'],
  ['darwin', {}, '/home/me/.ollama/models'],
  ['linux', { OLLAMA_MODELS: '/big' }, '/big'],
] as const)('an Ollama of the user on %s with %j has its models in %s', (platform, env, path) => expect(ollamaModelsPath('/home/me', { platform, env })).toBe(path))
