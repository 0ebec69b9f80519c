import { readFile, realpath, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { renamePatiently } from '#main/shell/system/files.ts'

/** Keeps numbers as they are written: some of these files hold larger ones than JavaScript can. */
const { rawJSON } = JSON as unknown as { rawJSON: (text: string) => unknown }
const keepNumber = (_: string, value: unknown, context?: { source?: string }) => typeof value === 'number' && context?.source ? rawJSON(context.source) : value

/** A file of its own wins over what the tokenizer's settings say. */
const ownFile = (modelPath: string) => join(modelPath, 'chat_template.jinja')
const settingsFile = (modelPath: string) => join(modelPath, 'tokenizer_config.json')

function readText(path: string): Promise<string | undefined> {
  return readFile(path, 'utf8').catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'ENOENT')
      throw error
    return undefined
  })
}

export async function readMLXChatTemplate(modelPath: string): Promise<string | null> {
  const own = await readText(ownFile(modelPath))
  if (own !== undefined)
    return own
  const { chat_template: template } = JSON.parse(await readText(settingsFile(modelPath)) ?? '{}')
  return typeof template === 'string' && template ? template : null
}

export async function writeMLXChatTemplate(modelPath: string, template: string): Promise<void> {
  const settings = await readText(settingsFile(modelPath))
  if (settings === undefined || await readText(ownFile(modelPath)) !== undefined)
    return replaceContent(ownFile(modelPath), template)
  await replaceContent(settingsFile(modelPath), JSON.stringify({ ...JSON.parse(settings, keepNumber), chat_template: template }, null, 2))
}

/** The entries of a cache are links, and stay so. */
async function replaceContent(path: string, content: string): Promise<void> {
  const target = await realpath(path).catch(() => path)
  await writeFile(`${target}.new`, content)
  await renamePatiently(`${target}.new`, target)
}
