/*
 * Checks the search for commands against invented folders and files, for Windows and Linux alike;
 * only the last lines ask the real file system.
 */
import { expect, it } from 'vitest'
import { commandOnSearchPath, findCommand } from './commandOnSearchPath.ts'

/**
 * The "." must be dropped as a relative folder, and the quotes around the second folder removed.
 */
const env = { Path: '.;"C:\\Program Files\\Git\\cmd";C:\\npm' }
const files = ['C:\\Program Files\\Git\\cmd\\git.exe', 'C:\\npm\\gemini.cmd', 'C:\\npm\\git.cmd']
const isFile = (path: string) => files.includes(path)

// With only ".exe" allowed, `gemini` is found nowhere, so the result is the first place searched,
// although no file lies there.
it.each([
  ['git', {}, 'C:\\Program Files\\Git\\cmd\\git.exe'],
  ['git.exe', {}, 'C:\\Program Files\\Git\\cmd\\git.exe'],
  ['gemini', {}, 'C:\\npm\\gemini.cmd'],
  ['gemini', { extensions: ['.exe'] }, 'C:\\Program Files\\Git\\cmd\\gemini.exe'],
  ['D:\\tools\\qwen.cmd', {}, 'D:\\tools\\qwen.cmd'],
  ['git', { platform: 'linux' as const }, 'git'],
])('finds "%s" %j only where the user\'s own programs lie', (command, options, expected) => {
  expect(commandOnSearchPath(command, env, { platform: 'win32', isFile, ...options })).toBe(expected)
})

it('finds a command without the system\'s own tools, where it can be run', async () => {
  const isProgram = async (path: string) => ['/home/ada/bin/npx', '/usr/bin/npx', 'bin/npx'].includes(path)
  // The relative `bin` is skipped even though `isProgram` would accept `bin/npx`; on Linux a quote
  // is an ordinary part of a folder's name.
  expect(await findCommand('npx', { PATH: 'bin:/opt/a"b:/home/ada/bin:/usr/bin' }, { platform: 'linux', isProgram })).toBe('/home/ada/bin/npx')
  expect(await findCommand('gemini', env, { platform: 'win32', isProgram: async path => isFile(path) })).toBe('C:\\npm\\gemini.cmd')
  // A folder has the right to be executed, too, but is no program.
  expect(await findCommand('bin', { PATH: '/usr' })).toBeUndefined()
  expect(await findCommand('sh', { PATH: '/nowhere:/bin' })).toBe('/bin/sh')
})
