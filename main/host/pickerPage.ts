/*
 * Offers a file dialog as a page of the browser and answers with the chosen paths. In each round
 * the program reads a folder, hands its entries to a function that runs in the page, and waits
 * there for the user. Opening a folder starts the next round, while choosing or cancelling ends
 * the dialog and closes the page. The page reads nothing from the disk: it answers with names or a
 * typed path, which the program turns into full paths.
 */
import type { Page } from 'puppeteer-core'
import type { HostPageTexts } from '#shared/channels/shell.ts'
import type { OpenDialogOptions, OpenDialogResult } from './host.ts'
import { readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { extname, join, resolve } from 'node:path'
import { pageTexts } from './pageTexts.ts'

interface Entry { name: string, isFolder: boolean }

/**
 * The names are bare entries of the folder that was shown. An empty list, which only a dialog for
 * folders sends, means that folder itself.
 */
type Choice = { kind: 'cancel' } | { kind: 'open', folder: string } | { kind: 'choose', names: string[] }

const CANCELED: OpenDialogResult = { canceled: true, filePaths: [] }

/** A file dialog for systems without one. Its page has no address of its own, so that no other page reaches it. */
export async function showPickerPage(page: Page, options: OpenDialogOptions): Promise<OpenDialogResult> {
  const picksFolders = options.properties?.includes('openDirectory') ?? false
  const picksSeveral = options.properties?.includes('multiSelections') ?? false
  let folder = options.folder ?? homedir()
  let problem = ''
  try {
    await page.setContent(PICKER_HTML)
    while (true) {
      // A folder that cannot be read does not end the dialog: it is shown empty with the message,
      // and the user can go up or type another path.
      const entries = await listFolder(folder, options).catch((error: Error) => {
        problem = error.message
        return []
      })
      const choice = await page.evaluate(askForChoice, {
        title: options.title || pageTexts.open,
        folder,
        entries,
        picksFolders,
        picksSeveral,
        problem,
        texts: pageTexts,
      })
      problem = ''
      if (choice.kind === 'cancel')
        return CANCELED
      if (choice.kind === 'choose')
        return { canceled: false, filePaths: choice.names.length > 0 ? choice.names.map(name => join(folder, name)) : [folder] }
      // From /home/a, ".." leads to /home, "b" leads to /home/a/b, and a typed /srv replaces the
      // folder altogether.
      const target = resolve(folder, choice.folder)
      // A typed path may name a file, which is then the answer at once.
      if (!picksFolders && await isFile(target))
        return { canceled: false, filePaths: [target] }
      folder = target
    }
  }
  catch (error) {
    // The user closed its window.
    if (page.isClosed() || /Target closed|Session closed|detached/i.test((error as Error).message))
      return CANCELED
    throw error
  }
  finally {
    await page.close().catch(() => {})
  }
}

/** Folders first; hidden entries and files of other types are left out. */
export async function listFolder(folder: string, { properties, filters }: OpenDialogOptions): Promise<Entry[]> {
  const extensions = (filters ?? []).flatMap(filter => filter.extensions.map(extension => extension.toLowerCase()))
  const takesAll = extensions.length === 0 || extensions.includes('*')
  const picksFolders = properties?.includes('openDirectory') ?? false
  const entries = await readdir(folder, { withFileTypes: true })
  // A link does not tell what it leads to, so its target is looked up: a link to a file is listed
  // as a file.
  const named = entries.map(async entry => ({
    name: entry.name,
    isFolder: entry.isDirectory() || (entry.isSymbolicLink() && !await isFile(join(folder, entry.name))),
  }))
  // Endings are compared without their dot and in lower case, so Notes.TXT passes a filter for
  // txt. Folders pass whatever the filters are, since they lead to further files.
  return (await Promise.all(named))
    .filter(({ name, isFolder }) => !name.startsWith('.')
      && (isFolder || (!picksFolders && (takesAll || extensions.includes(extname(name).slice(1).toLowerCase())))))
    .sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || a.name.localeCompare(b.name))
}

async function isFile(path: string): Promise<boolean> {
  return (await stat(path).catch(() => undefined))?.isFile() ?? false
}

interface Question { title: string, folder: string, entries: Entry[], picksFolders: boolean, picksSeveral: boolean, problem: string, texts: HostPageTexts }

/** Runs in the page: shows the folder and answers with what the user does next. */
function askForChoice({ title, folder, entries, picksFolders, picksSeveral, problem, texts }: Question): Promise<Choice> {
  // This function is sent to the page as text and can use nothing else from this module: what it
  // needs must come in its argument.
  const find = <T extends HTMLElement>(id: string) => document.getElementById(id) as T
  const list = find<HTMLSelectElement>('entries')
  const path = find<HTMLInputElement>('path')
  const open = find<HTMLButtonElement>('open')
  document.documentElement.lang = texts.language
  document.title = title
  open.textContent = texts.open
  find('cancel').textContent = texts.cancel
  find('parent').ariaLabel = texts.parentFolder
  path.ariaLabel = texts.folder
  list.ariaLabel = texts.entries
  path.value = folder
  find('problem').textContent = problem
  list.multiple = picksSeveral
  // The slash is only for the eye; the value keeps the bare name, which is what the answer
  // carries.
  list.replaceChildren(...entries.map(({ name, isFolder }) => {
    const option = new Option(isFolder ? `${name}/` : name, name)
    option.dataset.kind = isFolder ? 'folder' : 'file'
    return option
  }))
  list.focus()

  // Stays pending until the user acts. The handlers are assigned and not added, so each round
  // replaces those of the round before.
  return new Promise((resolve) => {
    const chosen = () => Array.from(list.selectedOptions)
    function enter() {
      const [first] = chosen()
      if (first?.dataset.kind === 'folder')
        resolve({ kind: 'open', folder: first.value })
      else
        take()
    }
    function take() {
      // Keeps only the kind that is asked for: with a file and a folder marked, a dialog for files
      // takes the file alone. With just a folder marked it enters that folder, and with nothing
      // marked it goes on waiting.
      const names = chosen().filter(option => (option.dataset.kind === 'folder') === picksFolders).map(option => option.value)
      if (names.length > 0 || picksFolders)
        resolve({ kind: 'choose', names })
      else
        enterFolder()
    }
    function enterFolder() {
      const [first] = chosen()
      if (first)
        resolve({ kind: 'open', folder: first.value })
    }
    open.onclick = take
    find('cancel').onclick = () => resolve({ kind: 'cancel' })
    find('parent').onclick = () => resolve({ kind: 'open', folder: '..' })
    // A double click or Enter goes into a folder even when folders are to be chosen, while the
    // Open button then takes the marked folder as the answer.
    list.ondblclick = enter
    list.onkeydown = event => event.key === 'Enter' && enter()
    path.onkeydown = event => event.key === 'Enter' && resolve({ kind: 'open', folder: path.value })
    document.onkeydown = event => event.key === 'Escape' && resolve({ kind: 'cancel' })
  })
}

const PICKER_HTML = `<!doctype html>
<html>
<title></title>
<style>
  :root { color-scheme: light dark; font: 14px system-ui, sans-serif }
  body { display: flex; flex-direction: column; gap: 8px; height: 100vh; margin: 0; padding: 12px; box-sizing: border-box }
  div { display: flex; gap: 8px }
  div:last-child { justify-content: end }
  input, select { flex: 1; min-width: 0; font: inherit }
  button { font: inherit; padding: 4px 16px }
  p { margin: 0; color: light-dark(#b00020, #ff8a8a) }
  p:empty { display: none }
</style>
<div><button id="parent">↑</button><input id="path" spellcheck="false"></div>
<p id="problem" role="alert"></p>
<select id="entries" size="12"></select>
<div><button id="cancel"></button><button id="open"></button></div>
</html>`
