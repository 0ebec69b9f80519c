/** Against servers whose lists never end. */
const PAGE_LIMIT = 100

/** All that a tool server lists, over as many pages as it takes. */
export async function readPages<Page extends { nextCursor?: string }, Item>(
  readPage: (params?: { cursor: string }) => Promise<Page>,
  itemsOf: (page: Page) => Item[],
): Promise<Item[]> {
  const items: Item[] = []
  let cursor: string | undefined
  for (let count = 0; count < PAGE_LIMIT; count++) {
    const page = await readPage(cursor ? { cursor } : undefined)
    // Servers that take no notice of the cursor send their first page again.
    if (cursor && page.nextCursor === cursor)
      break
    items.push(...itemsOf(page))
    cursor = page.nextCursor
    if (!cursor)
      break
  }
  return items
}
