/*
 * Checks the sums and speeds that the insights show against three stored calls. The calls are
 * alike in tokens and cost but differ in model, age and duration, so each figure tells which of
 * them were counted. The test first widens and narrows the days, then goes on to one provider and
 * one of its models.
 */
import { expect, it } from 'vitest'
import { openWorkspace } from './storedWorkspace.ts'

const DAY = 86_400_000
/**
 * Gives UTC without milliseconds and zone, with a space where ISO has its T.
 */
const daysAgo = (days: number) => new Date(Date.now() - days * DAY).toISOString().slice(0, 19).replace('T', ' ')

it('counts what the models took, for the chosen days, providers and models', async () => {
  const { page } = await openWorkspace(({ addProvider, addUsage }) => {
    addProvider('http://127.0.0.1:9/v1', ['quick', 'slow'])
    // Each call adds 1,200 tokens and $0.25 to the sums.
    const call = { promptTokens: 1000, completionTokens: 200, cost: 0.25 }
    addUsage({ ...call, model: 'quick', createdAt: daysAgo(0), seconds: 2 })
    addUsage({ ...call, model: 'slow', createdAt: daysAgo(2), seconds: 20 })
    addUsage({ ...call, model: 'quick', createdAt: daysAgo(700), seconds: 4 })
  })
  const figure = (name: string) => page.locator('dl > div').filter({ hasText: name }).first().locator('dd').first()
  const chart = (name: string | RegExp) => page.getByRole('img', { name })
  const chooseDays = async (preset: string) => {
    await page.getByRole('button', { name: /, \d{4} – / }).click()
    await page.getByRole('button', { name: preset, exact: true }).click()
  }
  const shown = async () => [await figure('Cost in USD').textContent(), await figure('Total Tokens').textContent()].map(text => text!.trim())

  await page.locator('aside').getByText('Insights').click()
  // The range at the start holds the calls of today and of two days ago: 2 × $0.25 and 2 × 1,200.
  // The one from 700 days ago only joins under "All time".
  await expect.poll(shown).toEqual(['$0.50', '2,400'])
  expect(await page.getByLabel(/^Year/).count()).toBe(0)
  await chooseDays('Today')
  await expect.poll(shown).toEqual(['$0.25', '1,200'])
  await chooseDays('All time')
  await expect.poll(shown).toEqual(['$0.75', '3,600'])
  // More than a year is drawn one year at a time.
  await page.getByLabel(/^Year/).waitFor()
  for (const name of ['Total Usage', 'Cost in USD', 'Tokens Processed'])
    await chart(name).locator('canvas').first().waitFor()

  await page.getByRole('button', { name: 'Provider', exact: true }).click()
  await chart('Tokens Processed for Stand-in').waitFor()
  // Speed is completion tokens by seconds. The quick calls give 200 / 2 = 100 and 200 / 4 = 50,
  // the slow one 200 / 20 = 10, so the highest is 100 here and 10 once "slow" is chosen.
  await expect.poll(() => figure('Max').textContent()).toBe('100 tok/s')
  await page.getByRole('combobox', { name: /^Model:/ }).click()
  await page.getByRole('option', { name: 'slow' }).click()
  await chart('Throughput for slow').waitFor()
  await expect.poll(() => figure('Max').textContent()).toBe('10 tok/s')

  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  // The insights lie over the chat and must leave its address as it was.
  expect(page.url()).toContain('/c/t/')
})
