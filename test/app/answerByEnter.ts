import type { Page } from 'playwright-core'

/** Says yes to the question that comes now. A question that nobody can have read yet hears no Enter, so the key is pressed until the question has gone. */
export async function answerByEnter(page: Page): Promise<void> {
  // A question that fades out has given the focus back already: a further Enter would press what has it then.
  const answer = page.locator('[role=dialog][data-state=open] :focus')
  await answer.waitFor()
  while (await answer.count() > 0)
    await answer.press('Enter')
}
