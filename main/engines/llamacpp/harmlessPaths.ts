import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ModelFile } from './installedModels.ts'
import { hash } from 'node:crypto'
import { link, mkdir, symlink } from 'node:fs/promises'
import { basename, dirname, join, relative } from 'node:path'
import { partsOfModel } from '../hfcache/modelParts.ts'

/** After these signs the server takes the rest of a value for a comment, or for other settings. */
const VALUE_END = /[#;\r\n]/g

export const linkFolder = (engineFolder: string): string => join(engineFolder, 'links')

/**
 * Gives files whose paths the server would misread another way in: links in the engine's own folder,
 * named from there, where the server runs. Models for which that fails are left out.
 */
export async function withHarmlessPaths<T extends ModelFile>(models: T[], engineFolder: string, log: Pick<DesktopLogger, 'warn'>): Promise<T[]> {
  const links = linkFolder(engineFolder)

  async function harmless(path: string): Promise<string> {
    if (path.search(VALUE_END) < 0)
      return path
    const folder = join(links, hash('sha256', dirname(path)).slice(0, 16))
    const linkTo = (file: string) => join(folder, basename(file).replace(VALUE_END, mark => `%${mark.charCodeAt(0).toString(16)}`))
    await mkdir(folder, { recursive: true })
    for (const part of partsOfModel(path)) {
      await symlink(part, linkTo(part), 'file').catch((error: NodeJS.ErrnoException) => {
        if (error.code !== 'EEXIST')
          return link(part, linkTo(part))
      })
    }
    return relative(engineFolder, linkTo(path))
  }

  const served = await Promise.all(models.map(async (model) => {
    try {
      const [path, mmprojPath, chatTemplatePath] = await Promise.all([model.path, model.mmprojPath, model.chatTemplatePath].map(path => path && harmless(path)))
      return [{ ...model, path, mmprojPath, chatTemplatePath } as T]
    }
    catch (error) {
      log.warn(`The model ${model.id} is left out, since its name cannot be told to the server:`, error)
      return []
    }
  }))
  return served.flat()
}
