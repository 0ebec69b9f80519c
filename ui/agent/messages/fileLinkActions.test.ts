// @vitest-environment happy-dom
import { createPinia, setActivePinia } from 'pinia'
import { expect, it, vi } from 'vitest'
import { useFileLinks } from './fileLinkActions.ts'

it('leads to a folder that an agent names in code', async () => {
  setActivePinia(createPinia())
  const send = vi.fn()
  // Only one path is a folder, so "and/or" has the shape of a path but gets no link.
  const isDirectory = vi.fn(async (path: string) => path === '/work/src/chat')
  vi.stubGlobal('desktopApi', { send, isDirectory, sendAndReceive: async () => [] })
  document.body.innerHTML = '<div class="prose"><p><code>src/chat</code> <code>and/or</code> <code>a.example.com/b</code></p><pre><code>src/chat</code></pre></div>'
  const links = useFileLinks(() => '/work')
  const codes = [...document.querySelectorAll('code')]
  // Going through the codes twice hovers each one again before the disk has answered; the second
  // pass must not ask anew.
  for (const code of [...codes, ...codes]) {
    code.addEventListener('pointerover', links.hint, { once: true })
    code.dispatchEvent(new Event('pointerover'))
  }
  await vi.waitFor(() => expect(codes.map(code => code.classList.contains('file-link'))).toEqual([true, false, false, false]))
  // Two questions for eight hovers: the web address and the code inside "pre" are sorted out
  // before the disk is asked.
  expect(isDirectory.mock.calls.flat()).toEqual(['/work/src/chat', '/work/and/or'])
  for (const code of codes) {
    code.addEventListener('click', links.open)
    code.click()
  }
  // Clicks on the other three do nothing, as they never became links.
  expect(send.mock.calls).toEqual([['showInNativeFileManager', '/work/src/chat']])
})
