import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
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

it('asks for patience while another program holds the database', async () => {
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  const folder = join(home, '.config/ZideZarezi/data/workspaces/default')
  await mkdir(folder, { recursive: true })
  const other = new DatabaseSync(join(folder, 'vorn.cloud.db'))
  other.exec('CREATE TABLE t (a); BEGIN EXCLUSIVE')

  const program = await startProgram({ home })
  onTestFinished(program.quit)
  await program.page.getByText('Another program is using your data').waitFor()
  other.close()
  await program.page.getByRole('button', { name: 'Try Again' }).click()
  await program.page.getByText('New Conversation').first().waitFor()
})
