import type { LocalAISettings } from './localAISettings.ts'
import { readdir, rm, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'

const KEPT_MS = 90 * 24 * 60 * 60 * 1000

/** Keeps downloads for Ollama servers, on the disk of their models. Beside the default folder, since llama.cpp lists all that lies there. */
export function incomingFolder(settings: Pick<LocalAISettings, 'read' | 'defaultModelsPath'>): string {
  const { modelsPath } = settings.read()
  return join(modelsPath === settings.defaultModelsPath ? dirname(modelsPath) : modelsPath, 'incoming-models')
}

/** Downloads that broke off wait there for the next try. What nobody has asked for in three months goes. */
export async function removeForgottenModels(folder: string): Promise<void> {
  const timeOf = (path: string) => stat(path).then(({ mtimeMs }) => mtimeMs, () => 0)
  for (const name of await readdir(folder).catch(() => [])) {
    const repository = join(folder, name)
    const files = await readdir(repository, { recursive: true }).catch(() => [])
    const times = await Promise.all(files.map(file => timeOf(join(repository, file))))
    if (Math.max(0, ...times) < Date.now() - KEPT_MS)
      await rm(repository, { recursive: true, force: true })
  }
}
