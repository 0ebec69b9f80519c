import type { StandIn } from './standIn.ts'
import { startStandIn } from './standIn.ts'

const models = [
  { name: 'granny', description: 'She knits.', pulls: '12.5K', sizes: ['1b', '4b'] },
  { name: 'granny-vision', description: 'She sees &amp; knits.', pulls: '4.1M', sizes: [] },
]

/** The page on which Ollama's library is searched. */
export function startOllamaLibrary({ port }: { port?: number } = {}): Promise<StandIn> {
  return startStandIn(({ path }, response) => {
    const query = new URL(path, 'http://library').searchParams.get('q') ?? ''
    const rows = models.filter(({ name }) => name.includes(query)).map(({ name, description, pulls, sizes }) => `
      <li x-test-model><a href="/library/${name}"><div title="${name}"><h2><span>${name}</span></h2><p>${description}</p></div>
      <div>${sizes.map(size => `<span x-test-size>${size}</span>`).join('')}</div><p><span x-test-pull-count>${pulls}</span><span>&nbsp;Pulls</span></p></a></li>`)
    response.writeHead(200, { 'Content-Type': 'text/html' }).end(`<!doctype html><nav><a href="/search">Models</a></nav><ul>${rows.join('')}</ul>`)
  }, port)
}
