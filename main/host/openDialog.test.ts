/*
 * Checks the choice of tools and their arguments for the system's file dialogs without showing
 * any. Each test gets a fresh temporary folder as its whole PATH, so a tool is found only when the
 * test has put a shell script of that name there. Such a script writes down its arguments before
 * it prints paths or exits, and the tests look at both the answer and that record. The cases for
 * macOS and Windows run nothing and look only at the command that would be run.
 */
import { chmod, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { showSystemOpenDialog, systemDialogs } from './openDialog.ts'

let folder: string
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'host-dialog-'))
  vi.stubEnv('PATH', folder)
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await rm(folder, { recursive: true })
})

async function putDialog(name: string, script: string) {
  // Works with this PATH because printf is built into the shell. It repeats its format for each
  // argument, so each one begins on a new line of the record.
  await writeFile(join(folder, name), `#!/bin/sh\nprintf '%s\\n' "$@" > '${folder}/arguments'\n${script}\n`)
  await chmod(join(folder, name), 0o755)
}

const options = { title: 'Pick "files"', properties: ['openFile' as const, 'multiSelections' as const], filters: [{ name: 'Text', extensions: ['txt', 'md'] }] }

describe('the system\'s open dialog', () => {
  it('answers all chosen paths, whatever is in their names', async () => {
    await putDialog('zenity', `printf '/a b|c.txt\\n/d.md\\n'`)
    expect(await showSystemOpenDialog(options)).toEqual({ canceled: false, filePaths: ['/a b|c.txt', '/d.md'] })
    expect(await readFile(join(folder, 'arguments'), 'utf8')).toContain('--title=Pick "files"\n--multiple\n--file-filter=Text | *.txt *.md\n')
  })

  it('uses the other tool when one is missing, and knows a cancelled dialog from no dialog', async () => {
    // The folder is still empty, so neither tool starts and there is no answer at all. Below,
    // kdialog does start, and its exit code 1 counts as cancelled.
    expect(await showSystemOpenDialog(options)).toBeUndefined()
    await putDialog('kdialog', 'exit 1')
    expect(await showSystemOpenDialog(options)).toEqual({ canceled: true, filePaths: [] })
  })

  it('asks where a new file shall lie', async () => {
    await putDialog('zenity', `printf '/home/a/stacks.vornks\\n'`)
    expect(await showSystemOpenDialog({ saveAs: 'stack.vornks' })).toEqual({ canceled: false, filePaths: ['/home/a/stacks.vornks'] })
    expect(await readFile(join(folder, 'arguments'), 'utf8')).toContain('--save\n--confirm-overwrite\n--filename=stack.vornks\n')
  })

  it.each([['zenity', '--filename=/srv/our work/'], ['kdialog', '/srv/our work']])('lets %s begin in the folder that the caller names', async (tool, argument) => {
    await putDialog(tool, 'exit 1')
    await showSystemOpenDialog({ properties: ['openDirectory'], folder: '/srv/our work' })
    expect((await readFile(join(folder, 'arguments'), 'utf8')).split('\n')).toContain(argument)
  })

  it.each(['darwin', 'win32'])('never puts the caller\'s texts into a script on %s', (platform) => {
    const [dialog] = systemDialogs(platform, options)
    // Arguments of more than 100 characters are taken for script text. The title must be missing
    // there, yet arrive as an argument or in the environment.
    expect(dialog!.args.filter(arg => arg.length > 100).join()).not.toContain('Pick')
    expect([...dialog!.args, ...Object.values(dialog!.env ?? {})]).toContain('Pick "files"')
  })

  it('gives macOS no endings, which it would take for types of files', () => {
    const [dialog] = systemDialogs('darwin', { filters: [{ name: 'Models', extensions: ['gguf'] }] })
    expect(dialog!.args.join()).not.toMatch(/gguf|ofType/)
  })
})
