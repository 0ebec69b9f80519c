/*
 * Measures what share of its time the page's thread spends on receiving a streamed reply. A worker
 * serves the reply at a fixed pace, and useMessageStreaming reads it here through a test provider,
 * with two stores patched to do without real data. The result counts only if the whole reply has
 * arrived.
 */
import type { BenchRow } from './benchRow.ts'
import { once } from 'node:events'
import { join } from 'node:path'
import { performance } from 'node:perf_hooks'
import { Worker } from 'node:worker_threads'
import { createPinia, setActivePinia } from 'pinia'
import { useMessageStreaming } from '#ui/models/call/useMessageStreaming.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useInsightsLanguageModelUsageStore } from '#ui/models/usage/insightsLanguageModelUsageStore.ts'
import { createTestModelProvider } from '../testModelProvider.ts'

const PER_SECOND = 500
const SECONDS = 20

/** How busy a reply keeps the page's thread while nothing is drawn. */
export default async function (): Promise<BenchRow[]> {
  // The path starts at the working directory, so the benchmark has to run from the root of the
  // project.
  const server = new Worker(join(process.cwd(), 'test/bench/steadyStream.ts'), { workerData: { perSecond: PER_SECOND, seconds: SECONDS } })
  try {
    const [address] = await once(server, 'message') as [string]
    const provider = createTestModelProvider({ address, models: { model: {} } })
    // The stores below belong to the active Pinia, so it must be set before they are patched.
    setActivePinia(createPinia())
    Object.assign(useLanguageModelsRegistryStore(), { findCoreLanguageModel: () => () => ({ coreLanguageModel: provider.metadata.coreLanguageModel('model'), languageModelProvider: provider }) })
    Object.assign(useInsightsLanguageModelUsageStore(), { saveInsightsLanguageModelUsage: async () => {} })

    let length = 0
    const before = performance.eventLoopUtilization()
    await useMessageStreaming().start([{ role: 'user', content: 'Write' }], {
      modelInfo: { id: 'model', providerId: 'record' },
      onGenerate({ partDelta }) {
        length += partDelta?.length ?? 0
      },
    })
    // Five characters times 500 pieces times 20 seconds make 50,000; a shorter reply would look
    // less busy than it should.
    if (length !== ' word'.length * PER_SECOND * SECONDS)
      throw new Error(`Only ${length} characters arrived`)
    // Passing the earlier reading gives the utilization since then, without the setup.
    const { utilization } = performance.eventLoopUtilization(before)
    return [{ name: `reply at ${PER_SECOND} pieces a second for ${SECONDS} s: thread busy`, value: utilization * 100, unit: '%', limit: 30 }]
  }
  finally {
    await server.terminate()
  }
}
