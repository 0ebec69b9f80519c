import { expect, it } from 'vitest'
import { createFileDataFilter } from './createFileDataFilter.ts'

const data = 'iVBORw0KGgo+/'.repeat(300)

it.each([
  ['a page', [`<p>Nine</p><img src="data:image/png;base64,${data}"> <p>Ten</p>`], '<p>Nine</p><img src="data:image/png;base64,…"> <p>Ten</p>'],
  ['a note, piece by piece', [`![chart](data:image/png;base64,${data}`, data, '', `${data}==) Ten`, ' iVBOR'], '![chart](data:image/png;base64,…) Ten iVBOR'],
  ['a notebook', [`{"image/png": "${data}\\n${data}", "text/plain": ["Ten"]}`], '{"image/png": "…", "text/plain": ["Ten"]}'],
  ['an electronic invoice, piece by piece', [`<cbc:Object mimeCode="application/pdf" filename="a.pdf">\n${data}\n`, `${data}\n${data}`, `==\n</cbc:Object><cbc:Amount>7</cbc:Amount>`], '<cbc:Object mimeCode="application/pdf" filename="a.pdf">…</cbc:Object><cbc:Amount>7</cbc:Amount>'],
  ['a text about small pictures', ['url(data:image/gif;base64,R0lGODlhAQABAAAAACw=)'], 'url(data:image/gif;base64,R0lGODlhAQABAAAAACw=)'],
])('leaves the files out of %s', (_, pieces, expected) => {
  expect(pieces.map(createFileDataFilter()).join('')).toBe(expected)
})
