/*
 * Imports a model into the engines of this machine. `confirm` asks first if no suitable engine is
 * installed, and `take` then offers the model to one engine after another until one accepts it or
 * fails. Both work from the same ordered list, so the engine named in the question is the one that
 * is tried.
 */
import type { LocalEngine, ModelSource } from '../../localEngine.ts'
import type { ImportTarget } from './useModelImport.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { Result } from '#ui/core/result.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { engineLooks } from '../../engineLooks.ts'
import { localEngines } from '../../localEngines.ts'

/**
 * Undefined where the engine cannot import this kind of source, which `enginesFor` uses as its
 * filter.
 */
const importOf = (engine: LocalEngine, { isFolder }: ModelSource) => isFolder ? engine.importFolder : engine.importFile

/** Engines that read the files where they lie come first. */
const enginesFor = (source: ModelSource): LocalEngine[] => localEngines.filter(engine => importOf(engine, source)).toReversed()

/** The engines of this machine. Where none is installed that could take a model, the user is asked for the usual one. */
export function useLocalImportTarget(): ImportTarget {
  const { confirmAction } = useConfirmDialogs()

  return {
    id: 'local',
    takesFolders: localEngines.some(({ importFolder }) => importFolder),

    confirm(source, begin) {
      const able = enginesFor(source)
      if (able.some(engine => engine.isInstalled()))
        return begin()
      // The list is reversed, so its last entry is the first able one in `localEngines`. At least
      // one engine must be able to take the source.
      const engine = engineLooks[able.at(-1)!.id].label
      return confirmAction({
        header: t('modelHub.localModels.engineSetup.title', { engine }),
        message: t('modelHub.localModels.import.engineMissing', { engine, model: source.name }),
        acceptLabel: t('modelHub.localModels.install'),
        isAlwaysAsked: true,
        onConfirm: begin,
      })
    },

    async take(source, tell, signal) {
      const able = enginesFor(source)
      const installed = able.filter(engine => engine.isInstalled())
      // If none is installed, only the engine that the user was asked about gets its turn.
      for (const engine of installed.length > 0 ? installed : able.slice(-1)) {
        // Engines here import by path, so the source must carry one.
        const imported = await importOf(engine, source)!((source as { path: string }).path, tell, signal)
        // Success without a value means that this engine has no use for the model, and the next is
        // tried. An error ends the search.
        if (imported.isErr || imported.value)
          return imported
      }
      return Result.ok(undefined)
    },
  }
}
