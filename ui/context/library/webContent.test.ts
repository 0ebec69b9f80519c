/*
 * Checks the functions that build the stored text and metadata of web pages and videos. They take
 * plain data and return plain data, so the tests need no files, database or network.
 */
import { describe, expect, it } from 'vitest'
import { buildYouTubeAttachmentContent, formatYouTubeTranscript } from './videoContent.ts'
import { buildWebpageAttachmentContent, cleanWebpageSnippet, isBlankPage, scoreImageUrl } from './webpageContent.ts'

describe('web pages', () => {
  it('are stored with what is known of them, and show their main picture', () => {
    const { metadata, content } = buildWebpageAttachmentContent({
      url: 'https://a.org/page',
      description: 'About birds',
      content: '![](/assets/logo.png) ![](</media/hero-1200x630.jpg>) <img alt="x" src=\'/img/icon-32x32.png\'>\n\nText',
      links: { Home: 'https://a.org/' },
    })
    // The hero picture wins over the logo and the icon, and its relative address is resolved
    // against that of the page.
    expect(metadata).toMatchObject({ title: 'Webpage', thumbnailUrl: 'https://a.org/media/hero-1200x630.jpg' })
    expect(content).toMatch(/^Key Metadata:\n- Title: Webpage\n- Description: About birds\n- URL: https:\/\/a\.org\/page\n\n!\[\]\(\/assets/)
    // Both addresses only point into the page itself, so no picture is left to show.
    expect(buildWebpageAttachmentContent({ url: 'https://a.org/page', content: '<img src="#"> ![](#top)' }).metadata.thumbnailUrl).toBeUndefined()
    expect(content).toMatch(/Text\n\nLinks:\n- \[Home\]\(https:\/\/a\.org\/\)$/)
  })

  // Each sign opens a link or tag that never closes. Patterns that search on from every opening
  // would take far too long over 200,000 of them. The text must also survive, not be taken for
  // blank.
  it.each(['[', '![', '![](', '[](', '<', '<img '])('take no minutes when they repeat "%s"', (sign) => {
    const page = { content: sign.repeat(200_000), contentFormat: 'markdown' as const }
    expect(isBlankPage(page)).toBe(false)
    expect(buildWebpageAttachmentContent(page).content).toContain(page.content.trim())
  })

  it.each([['/assets/logo.png', -1], ['/media/hero-1200x630.jpg', 8], ['/img/icon-32x32.png', -5]])('the picture %s counts %i', (address, score) => expect(scoreImageUrl(address)).toBe(score))

  // The cut prefers the end of a sentence: the second case stops after 284 characters, at "end.".
  // Without one, 120 words become 84 and an ellipsis, 420 characters together. Brackets and "<" in
  // ordinary text must stay, while very long addresses must vanish with their markup.
  it.each([
    ['See the results [12] (p. 4).', 'See the results (p. 4).'],
    [`${'a '.repeat(140)}end. ${'b '.repeat(200)}`, `${'a '.repeat(140)}end.`],
    ['word '.repeat(120), `${'word '.repeat(84).trim()}…`],
    ['[Link](x) **bold** ![pic](y)', 'Link bold pic'],
    [`![Pic](data:${'a'.repeat(6000)}) and <a href="${'b'.repeat(6000)}">more</a>`, 'Pic and'],
    [`Numbers in [0, 1) while i<n. ${'More words. '.repeat(500)}`, `Numbers in [0, 1) while i<n. ${'More words. '.repeat(32)}`.trim()],
    [`${'Words'.padEnd(4991)}<img src="x">`, 'Words'],
    [`![Pic](data:${'a'.repeat(12_000_000)}) and more`, 'Pic and more'],
  ])('a description is cut to a line: %#', (text, expected) => expect(cleanWebpageSnippet(text)).toBe(expected))
})

describe('videos', () => {
  it('are stored with their transcript, or say that there is none', () => {
    // Unknown facts appear as dashes, so the stored text keeps the same lines for each video.
    expect(buildYouTubeAttachmentContent({ id: 'abc', title: 'Talk' })).toEqual({
      metadata: expect.objectContaining({ videoId: 'abc', thumbnailUrl: expect.stringContaining('/vi/abc/hqdefault.jpg') }),
      content: 'Title: Talk\nAuthor: -\nChannel: -\nDuration in Seconds: -\nTranscript:\n----------\n-',
    })
  })

  // The blank segment is dropped, and 3725 seconds show the form with hours. A single text is
  // split at the times inside it, or becomes a bullet when it has none.
  it.each([
    [[{ text: 'Hi', offset: 3, duration: 1 }, { text: ' ', offset: 4 }, { text: 'there', offset: 3725, duration: 1 }], '**0:03** · Hi\n**1:02:05** · there'],
    [[{ text: '0:00 Hello you 1:30 · Good bye' }], '**0:00** · Hello you\n**1:30** · Good bye'],
    [[{ text: 'One. Two.' }], '- One. Two.'],
  ])('transcript %#', (segments, expected) => expect(formatYouTubeTranscript(segments)).toBe(expected))
})
