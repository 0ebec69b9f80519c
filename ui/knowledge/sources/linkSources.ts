import type { KnowledgeStackWebLink, KnowledgeStackYouTubeLink } from '#ui/data/schema/knowledgeRecords.ts'
import { formatYouTubeTranscript } from '#ui/context/library/videoContent.ts'
import { generateId } from '#ui/core/generateId.ts'
import { parseYouTubeVideoId } from '#ui/core/youTubeLinks.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { readVideo } from '#ui/webdata/reading/desktopReader.ts'
import { readWebpage } from '#ui/webdata/reading/readWebpage.ts'
import { writeCachedKnowledgeStackFile } from './stackFiles.ts'

export type LinkKind = 'webLinks' | 'youTubeLinks'
export interface LinkFailure { link: string, message: string }

const fresh = () => ({ id: generateId(), processingStatus: 'pending' as const })

/** The addresses in a text, each once and in one spelling. */
export function findLinks(kind: LinkKind, text: string): string[] {
  const urls = text.split(/[\s,]+/).flatMap(word => URL.parse(word) ?? []).filter(({ protocol }) => protocol === 'https:' || protocol === 'http:')
  return [...new Set(urls.map(({ href }) => href))].filter(link => kind === 'webLinks' || parseYouTubeVideoId(link))
}

/** What is known of a link before anybody has read it. */
export function linkSource(kind: LinkKind, url: string, tokenBudget?: number): KnowledgeStackWebLink | KnowledgeStackYouTubeLink {
  return kind === 'webLinks' ? { ...fresh(), title: '', url, tokenBudget } : { ...fresh(), title: 'YouTube Video', url, videoId: parseYouTubeVideoId(url) }
}

async function keep(knowledgeStackId: string, fileId: string, fileName: string, content: string): Promise<string> {
  const workspaceSlug = useWorkspacesStore().activeWorkspace?.slug
  if (!workspaceSlug)
    throw new Error('No active workspace found.')
  return (await writeCachedKnowledgeStackFile({ knowledgeStackId, workspaceSlug, fileId, fileName, content })).unwrap()
}

/** Reading a page for a stack may cost so many tokens, unless the user has said otherwise. */
export const DEFAULT_TOKEN_BUDGET = 10_000

export const readLinkedPage = ({ url, tokenBudget = DEFAULT_TOKEN_BUDGET }: KnowledgeStackWebLink, signal?: AbortSignal) => readWebpage(url, signal, tokenBudget)

async function readPage(stackId: string, source: KnowledgeStackWebLink): Promise<KnowledgeStackWebLink> {
  const { data: { title, description, content } } = await readLinkedPage(source)
  return { ...source, title, description, storagePath: await keep(stackId, source.id, 'page.md', content) }
}

async function readTranscript(stackId: string, source: KnowledgeStackYouTubeLink): Promise<KnowledgeStackYouTubeLink> {
  const { title, author, channel, duration_in_seconds: duration, thumbnail_url: thumbnail, transcript } = await readVideo(source.videoId!)
  if (!transcript.length)
    throw new Error(`No transcript available for YouTube video: ${title}`)
  const content = [`Title: ${title}`, `Author: ${author ?? ''}`, `Channel: ${channel?.name ?? ''}`, `Duration in Seconds: ${duration ?? ''}`, 'Transcript:', '----------', formatYouTubeTranscript(transcript)].join('\n')
  return { ...source, title: title || source.title, duration, thumbnail, storagePath: await keep(stackId, source.id, `${source.videoId}.txt`, content) }
}

/** Reads links as they come into a stack and keeps their texts with it, so that composing needs no network. */
export async function readLinks(kind: LinkKind, stackId: string, links: string[], tokenBudget?: number): Promise<{ sources: object[], failures: LinkFailure[] }> {
  const failures: LinkFailure[] = []
  const sources = await Promise.all(links.map(async (link) => {
    const source = linkSource(kind, link, tokenBudget)
    try {
      return await (kind === 'webLinks' ? readPage(stackId, source as KnowledgeStackWebLink) : readTranscript(stackId, source as KnowledgeStackYouTubeLink))
    }
    catch (error) {
      failures.push({ link, message: (error as Error).message })
      return []
    }
  }))
  return { sources: sources.flat(), failures }
}
