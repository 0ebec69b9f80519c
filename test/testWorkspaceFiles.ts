import type { FileContent } from '#ui/data/files/opfsFiles.ts'

/** What lies in the workspaces' folders, for tests that replace `workspaceFiles.ts` by `workspaceFiles`. */
export const storedFiles = new Map<string, File>()

const notFound = () => new DOMException('File not found', 'NotFoundError')

const store = (path: string, content: FileContent) => void storedFiles.set(path, new File([content], path.split('/').at(-1)!))

export const workspaceFiles = {
  getWorkspaceFile: async (path: string) => storedFiles.get(path),
  workspaceFileExists: async (path: string) => storedFiles.has(path),
  async readWorkspaceFile(path: string) {
    if (!storedFiles.has(path))
      throw notFound()
    return storedFiles.get(path)!
  },
  writeWorkspaceFile: async (path: string, content: FileContent) => store(path, content),
  async copyWorkspaceFile(from: string, to: string) {
    if (!storedFiles.has(from))
      throw notFound()
    store(to, storedFiles.get(from)!)
  },
  async deleteWorkspaceFile(path: string) {
    if (!storedFiles.delete(path))
      throw notFound()
  },
  async listWorkspaceDirectory(folder: string) {
    const paths = [...storedFiles.keys()].filter(path => path.startsWith(`${folder}/`))
    if (paths.length === 0)
      throw notFound()
    return paths.map(path => ({ name: path.split('/').at(-1)!, path, kind: 'file' as const }))
  },
}
