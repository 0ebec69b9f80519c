import type { WorkspaceFileEntry } from '#shared/channels/workspaceFiles.ts'
import { useFuzzySearch } from '#ui/kit/search/useFuzzySearch.ts'

const MAX_RESULTS = 50
const { isSubsequence } = useFuzzySearch()

/** Macs often store letters and their marks apart. */
const comparable = (text: string) => text.normalize('NFC').toLowerCase()

/** Small numbers are better. Nothing when the file does not match. */
function rankOf({ fileName, relativePath }: WorkspaceFileEntry, query: string, isFuzzy: boolean): number | undefined {
  const place = comparable(fileName).indexOf(query)
  if (place >= 0)
    return place === 0 ? 0 : 1
  const path = comparable(relativePath)
  if (path.includes(query))
    return 2
  return isFuzzy && isSubsequence(query, path) ? 3 : undefined
}

/** The best files for what follows the "@", in the order that they had among equals. */
export function findFiles(files: readonly WorkspaceFileEntry[], query: string, isFuzzy: boolean): WorkspaceFileEntry[] {
  if (!query)
    return files.slice(0, MAX_RESULTS)
  const wanted = comparable(query)
  const ranks: WorkspaceFileEntry[][] = [[], [], [], []]
  for (const file of files) {
    const rank = rankOf(file, wanted, isFuzzy)
    if (rank !== undefined)
      ranks[rank]!.push(file)
  }
  return ranks.flat().slice(0, MAX_RESULTS)
}
