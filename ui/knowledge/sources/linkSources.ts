import type { KnowledgeStackWebLink, KnowledgeStackYouTubeLink } from '#ui/data/schema/knowledgeRecords.ts'
import { formatYouTubeTranscript } from '#ui/context/library/videoContent.ts'
import { isBlankPage } from '#ui/context/library/webpageContent.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { Result } from '#ui/core/result.ts'
import { findAddresses } from '#ui/core/texts/findAddresses.ts'
import { parseYouTubeVideoId } from '#ui/core/texts/youTubeLinks.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { readVideo } from '#ui/webdata/reading/desktopReader.ts'
import { readWebpage } from '#ui/webdata/reading/readWebpage.ts'
import { describeLinkFailure } from './linkFailure.ts'
import { readCachedText } from './readItem.ts'
import { writeCachedKnowledgeStackFile } from './stackFiles.ts'

export type LinkKind = 'webLinks' | 'youTubeLinks'
export interface LinkFailure { link: string, message: string }

const fresh = () => ({ id: generateId(), processingStatus: 'pending' as const })

/** The addresses in a text, each once and in one spelling. */
export function findLinks(kind: LinkKind, text: string, options?: Parameters<typeof findAddresses>[1]): string[] {
  return findAddresses(text, options).filter(link => kind === 'webLinks' || parseYouTubeVideoId(link))
}

/** What is known of a link before anybody has read it. */
export function linkSource(kind: LinkKind, url: string, tokenBudget?: number): KnowledgeStackWebLink | KnowledgeStackYouTubeLink {
  return kind === 'webLinks' ? { ...fresh(), title: '', url, tokenBudget } : { ...fresh(), title: 'YouTube Video', url, videoId: parseYouTubeVideoId(url) }
}

interface LinkPlace { knowledgeStackId: string, workspaceSlug: string }

/** Reading a page for a stack may cost so many tokens, unless the user has said otherwise. */
export const DEFAULT_TOKEN_BUDGET = 10_000

async function readPage(
  { url, title: ownTitle, description: ownDescription, tokenBudget = DEFAULT_TOKEN_BUDGET }: KnowledgeStackWebLink,
  signal?: AbortSignal,
) {
  const read = await Result.from(() => readWebpage(url, signal, { tokenBudget }))
  signal?.throwIfAborted()
  if (read.isErr)
    throw describeLinkFailure(url, read.error)
  const { title, description, content } = read.value.data
  if (isBlankPage(read.value.data))
    throw describeLinkFailure(url, new Error(t('attachments.unreadable.emptyPage')))
  return { facts: { title: ownTitle?.trim() || title, description: ownDescription?.trim() || description }, fileName: 'page.md', content }
}

/** Whether a page says something else than the stack's copy of it. A copy that is lost has to be read again, too. */
export async function hasPageChanged(link: KnowledgeStackWebLink, signal?: AbortSignal): Promise<boolean> {
  const { content } = await readPage(link, signal)
  const copy = await Result.from(() => readCachedText(link.storagePath ?? '', link.title))
  return copy.isErr || copy.value !== content
}

async function readTranscript({ url, title: ownTitle, videoId = parseYouTubeVideoId(url) }: KnowledgeStackYouTubeLink, signal?: AbortSignal) {
  const { title, author, channel, duration_in_seconds: duration, thumbnail_url: thumbnail, transcript } = await readVideo(videoId ?? '', signal)
  if (!transcript.length)
    throw new Error(t('knowledgeStack.problems.noTranscript', { title }))
  const content = [
    `Title: ${title}`,
    `Author: ${author ?? ''}`,
    `Channel: ${channel?.name ?? ''}`,
    `Duration in Seconds: ${duration ?? ''}`,
    'Transcript:',
    '----------',
    formatYouTubeTranscript(transcript),
  ].join('\n')
  return { facts: { title: title || ownTitle, videoId, duration, thumbnail }, fileName: `${videoId}.txt`, content }
}

/** Reads a link and keeps its text with the stack, so that composing it again needs no network. Answers what is known of it now. */
export async function readLink(
  kind: LinkKind,
  place: LinkPlace,
  source: KnowledgeStackWebLink | KnowledgeStackYouTubeLink,
  signal?: AbortSignal,
): Promise<Partial<KnowledgeStackWebLink | KnowledgeStackYouTubeLink>> {
  const { facts, fileName, content } = kind === 'webLinks'
    ? await readPage(source as KnowledgeStackWebLink, signal)
    : await readTranscript(source as KnowledgeStackYouTubeLink, signal)
  return { ...facts, storagePath: (await writeCachedKnowledgeStackFile({ ...place, fileId: source.id, fileName, content })).unwrap() }
}

/** Reads links as they come into a stack. */
export async function readLinks(
  kind: LinkKind,
  knowledgeStackId: string,
  links: string[],
  tokenBudget?: number,
): Promise<{ sources: (KnowledgeStackWebLink | KnowledgeStackYouTubeLink)[], failures: LinkFailure[] }> {
  const workspaceSlug = useWorkspacesStore().activeWorkspace!.slug
  const failures: LinkFailure[] = []
  const sources = await Promise.all(links.map(async (link) => {
    const source = linkSource(kind, link, tokenBudget)
    try {
      return { ...source, ...await readLink(kind, { knowledgeStackId, workspaceSlug }, source) }
    }
    catch (error) {
      failures.push({ link, message: (error as Error).message })
      return []
    }
  }))
  return { sources: sources.flat(), failures }
}
