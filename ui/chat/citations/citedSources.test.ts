/*
 * Checks the list of sources put below a text and the replacing of made-up link targets, both by
 * comparing whole texts.
 */
import { expect, it } from 'vitest'
import { withCitedSources, withSourceAddresses } from './citedSources.ts'

/**
 * Without numbers, the first three count as 1 to 3. The third has no address, so citing it adds no
 * line to the list.
 */
const sources = [{ url: 'https://a.example/', title: 'A' }, { url: 'https://b.example/x_(y)', title: 'B [draft]' }, { title: 'A file' }, { number: 12, url: 'https://c.example', title: 'C' }, { number: 13, url: 'https://d.example', title: 'D [a](b)' }]

// The rows also show that the list takes a sign the text does not use yet, and that code cites
// nothing.
it.each([
  ['May [2, Source 3] and [9].', 'May [2, Source 3] and [9].\n\n- [2] [B [draft]](https://b.example/x_%28y%29)'],
  ['- May [1]\n- June [13]', '- May [1]\n- June [13]\n\n* [1] [A](https://a.example/)\n* [13] [D &#91;a&#93;(b)](https://d.example)'],
  ['* **May**\n  - 5th [1]', '* **May**\n  - 5th [1]\n\n+ [1] [A](https://a.example/)'],
  ['May [12] and [Sources 4، 1].', 'May [12] and [Sources 4، 1].\n\n- [1] [A](https://a.example/)\n- [12] [C](https://c.example)'],
  ['May [1].\n\n[1]: https://made-up.example\n[7]: https://own.example', 'May [1].\n\n[7]: https://own.example\n\n- [1] [A](https://a.example/)'],
  ['```js\nlist[1]\n```\nand `a[2]`', '```js\nlist[1]\n```\nand `a[2]`'],
])('says below %j what its citations stand for', (text, taken) => expect(withCitedSources(text, sources)).toBe(taken))

it('replaces the addresses that a model has made up for its sources, and no others', () => {
  // Only the target of 12 may change: no source has the number 4, since the fourth carries 12, and
  // the last target stands in code.
  const text = (address: string) => `See [the report][12] and [more][4].\n\n[12]: ${address}\n[4]: https://own.example\n\n\`\`\`\n[1]: https://made-up.example\n\`\`\``
  // The title goes too, as everything behind the colon is replaced.
  expect(withSourceAddresses(text('https://made-up.example "Report"'), sources)).toBe(text('<https://c.example>'))
})
