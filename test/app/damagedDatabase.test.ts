import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { makeHome, startProgram } from './startProgram.ts'

it('says that the database is damaged, and leaves it as it is', async () => {
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  const folder = join(home, '.config/ZideZarezi/data/workspaces/default')
  const file = join(folder, 'vorn.cloud.db')
  const damaged = 'Half a file that was a database once. '.repeat(100)
  await mkdir(folder, { recursive: true })
  await writeFile(file, damaged)

  const program = await startProgram({ home })
  onTestFinished(program.quit)
  await program.page.getByText(`file is not a database: ${file}`).waitFor()
  expect(await readFile(file, 'utf8')).toBe(damaged)
})
