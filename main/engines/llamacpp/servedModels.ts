import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ServedModel } from './routerPreset.ts'
import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { linkFolder, withHarmlessPaths } from './harmlessPaths.ts'
import { llamaServer } from './llamaServer.ts'
import { hasServableName, presetSection, presetText } from './routerPreset.ts'

interface Served {
  section: string
  version: string
}

/** The models that the server knows of, and the file from which it learns that. */
export function createServedModels({ engineFolder, log }: { engineFolder: string, log: Pick<DesktopLogger, 'warn'> }) {
  const path = join(engineFolder, 'models-preset.ini')
  /** The models as the server has last read them. */
  let served = new Map<string, Served>()
  let parallel = 0

  async function describe(models: ServedModel[]): Promise<Map<string, Served>> {
    for (const { id } of models.filter(model => !hasServableName(model)))
      log.warn(`The model ${JSON.stringify(id)} is left out: LLaMA.cpp takes no names with ":" or "]", nor with blanks at an end`)
    const servable = await withHarmlessPaths(models.filter(hasServableName), engineFolder, log)
    return new Map(servable.map(model => [model.id, { section: presetSection(model), version: model.version }]))
  }
  const textOf = (models: Map<string, Served>) => presetText([...models.values()].map(({ section }) => section), parallel)

  return {
    path,

    /** For a server that is about to start. */
    async write(models: ServedModel[], { parallelSequences }: { parallelSequences: number }): Promise<void> {
      await rm(linkFolder(engineFolder), { recursive: true, force: true })
      served = await describe(models)
      parallel = parallelSequences
      await writeFile(path, textOf(served))
    },

    /**
     * Tells a running server what has changed. A changed model that is answering stays as it is, since its
     * reply would be cut; then this returns false, and the caller has to try again later.
     */
    async renew(models: ServedModel[], port: number): Promise<boolean> {
      const next = await describe(models)
      const changed = [...served].filter(([id, { section, version }]) => next.get(id)?.section !== section || next.get(id)?.version !== version)
      const server = llamaServer(port)
      const busy = changed.length > 0 ? await server.findBusyModels(changed.map(([id]) => id)) : new Set()
      const kept = changed.filter(([id]) => busy.has(id))
      const possible = new Map([...next, ...kept])
      const text = textOf(possible)
      if (text !== textOf(served)) {
        await writeFile(path, text)
        await server.reload()
      }
      // The server notices changed options, but not changed files: unload their models.
      for (const [id, { section }] of changed.filter(([id]) => !busy.has(id))) {
        if (next.get(id)?.section === section)
          await server.unload(id)
      }
      served = possible
      return kept.length === 0
    },
  }
}
