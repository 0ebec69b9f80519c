/*
 * Checks three changes of markup on their own, as plain functions from string to string, mostly by
 * what they must leave alone.
 */
import { expect, it } from 'vitest'
import { nameRaisedLooks, raiseRuns, withoutFormerLooks } from './textLooks.ts'

// A w:rPrChange that closes itself must not swallow the text behind it, nor may an empty raised
// run reach on to the 10 of the next. The 2 after 10 is raised, but 99 after "9," stays, also with
// paragraph properties between the runs. A height becomes "super" if it is above 0 and the size
// has two digits, as in "33% 58%".
it.each([
  [withoutFormerLooks, '<w:rPr><w:b/><w:rPrChange w:id="1"><w:rPr><w:strike/></w:rPr></w:rPrChange></w:rPr><w:t>a</w:t><w:rPrChange w:id="2"/><w:t>b</w:t>', '<w:rPr><w:b/></w:rPr><w:t>a</w:t><w:rPrChange w:id="2"/><w:t>b</w:t>'],
  [raiseRuns, '<a:r><a:rPr baseline="30000"/><a:t/></a:r><a:r><a:t>10</a:t></a:r><a:r><a:rPr baseline="30000"><a:latin/></a:rPr><a:t>2</a:t></a:r><a:r><a:rPr baseline="-25000"/><a:t>3</a:t></a:r>', '<a:r><a:rPr baseline="30000"/><a:t/></a:r><a:r><a:t>10</a:t></a:r><a:r><a:rPr baseline="30000"><a:latin/></a:rPr><a:t>²</a:t></a:r><a:r><a:rPr baseline="-25000"/><a:t>3</a:t></a:r>'],
  [raiseRuns, '<a:r><a:t>9,</a:t></a:r><a:r><a:rPr baseline="30000"/><a:t>99</a:t></a:r>', '<a:r><a:t>9,</a:t></a:r><a:r><a:rPr baseline="30000"/><a:t>99</a:t></a:r>'],
  [raiseRuns, '<a:r><a:t>9,</a:t></a:r><a:pPr marL="0"><a:buNone/></a:pPr><a:r><a:rPr baseline="30000"/><a:t>99</a:t></a:r>', '<a:r><a:t>9,</a:t></a:r><a:pPr marL="0"><a:buNone/></a:pPr><a:r><a:rPr baseline="30000"/><a:t>99</a:t></a:r>'],
  // Letters of full size are not raised: they are moved to fit a picture, for example.
  [nameRaisedLooks, ['33% 58%', '0% 100%', '-33% 58%', '20% 100%'].map(place => `style:text-position="${place}"`).join(' '), ['super 58%', '0% 100%', '-33% 58%', '20% 100%'].map(place => `style:text-position="${place}"`).join(' ')],
])('%o', (change, markup, expected) => {
  expect(change(markup)).toBe(expected)
})
