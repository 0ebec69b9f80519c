import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import { generateId } from '#ui/core/generateId.ts'
import { logError } from '#ui/core/log/log.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'

/** What agents send besides text, in the blocks of their protocol. */
interface ContentBlock {
  type?: string
  uri?: string
  name?: string
  description?: string
  data?: string
  mimeType?: string
  resource?: { uri?: string, mimeType?: string, text?: string, blob?: string }
}

/** The last part of an address is often a path; what no disk would take is left out. A file without an address gets the ending of its type when it is saved. */
function nameOf(address: string | undefined, kind: string, ending = '.bin'): string {
  const last = address?.split(/[/\\]/).at(-1)?.split(/[?#]/)[0]?.replace(/[^\p{L}\p{N}. _-]+/gu, '').trim()
  return last?.replace(/^\.+/, '').slice(-100) || `agent-${kind}-${generateId()}${ending}`
}

function toFile({ type, uri, name, description, data, mimeType, resource }: ContentBlock): File[] {
  if (type === 'image' && data)
    return [new File([Uint8Array.fromBase64(data)], nameOf(uri, 'image'), { type: mimeType ?? 'image/png' })]
  if (type === 'resource' && (resource?.blob || resource?.text)) {
    return [
      new File([resource.blob ? Uint8Array.fromBase64(resource.blob) : resource.text!], nameOf(resource.uri, 'resource'), {
        type: resource.mimeType ?? 'text/plain',
      }),
    ]
  }
  if (type === 'resource_link' && uri)
    return [new File([[uri, description].filter(Boolean).join('\n\n')], `${nameOf(name ?? uri, 'link', '')}.txt`, { type: 'text/plain' })]
  return []
}

/** Keeps the files of a reply in the library, each once. */
export async function saveAgentFiles(sent: readonly unknown[]): Promise<AttachmentReference[]> {
  const slug = useWorkspacesStore().activeWorkspace?.slug
  const blocks = new Map((sent as ContentBlock[]).map(block => [JSON.stringify([block.type, block.uri ?? block.resource?.uri ?? block.data]), block]))
  const files = [...blocks.values()].flatMap((block) => {
    try {
      return toFile(block)
    }
    catch (error) {
      logError('[agentMode] A file of the agent could not be read', error)
      return []
    }
  })
  if (files.length === 0 || !slug)
    return []
  const { saveFileAttachments } = await import('#ui/context/library/saveFileAttachments.ts')
  const { saved, failed } = await saveFileAttachments(files, { slug, source: 'agent' })
  if (failed.length > 0)
    (await import('#ui/context/store/attachmentErrors.ts')).reportFailedItems(failed.map(({ file, error }) => ({ name: file.name, error })))
  return saved.map(({ id }) => ({ id, isSelected: true }))
}
