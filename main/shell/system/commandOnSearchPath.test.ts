import { expect, it } from 'vitest'
import { commandOnSearchPath } from './commandOnSearchPath.ts'

const env = { Path: '.;"C:\\Program Files\\Git\\cmd";C:\\npm' }
const files = ['C:\\Program Files\\Git\\cmd\\git.exe', 'C:\\npm\\gemini.cmd', 'C:\\npm\\git.cmd']
const isFile = (path: string) => files.includes(path)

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
