import type { StandIn } from './standIn.ts'
import { createHash } from 'node:crypto'
import { sendJson, startStandIn } from './standIn.ts'

const skillFile = (name: string, description: string) => `---\nname: ${name}\ndescription: ${description}\n---\n\n# ${name}\n\nDo it well.\n`

const manySkills = {
  'README.md': '# Skills',
  'skills/release-notes/SKILL.md': skillFile('release-notes', 'Writes release notes from merged changes.'),
  'skills/release-notes/templates/entry one.md': '- {change}',
  'skills/incident-timeline/SKILL.md': skillFile('incident-timeline', 'Turns chat logs into a timeline with sources.'),
  'skills/api-docs/SKILL.md': skillFile('api-docs', 'Keeps reference pages in step with the code.'),
  'skills/api-docs/openapi.yaml!': '',
  'skills/nameless/SKILL.md': '# No head',
  // As part of a bundle, a second time.
  'bundles/writing/release-notes/SKILL.md': skillFile('release-notes', 'Writes release notes from merged changes.'),
  'bundles/writing/release-notes/templates/entry one.md': '- {change}',
}

/** Files by their paths, for each repository. A path that ends in "!" is listed but cannot be fetched. */
const repositories: Record<string, Record<string, string>> = {
  'acme/agent-skills': manySkills,
  // The program itself suggests this repository.
  'anthropics/skills': manySkills,
  'acme/one-skill': { 'SKILL.md': skillFile('one-skill', 'Lies at the top of its repository.'), 'notes.txt': 'n' },
  'other/skills': { 'release-notes/SKILL.md': skillFile('release-notes', 'Another skill of the same name.') },
  'acme/half': { 'good/SKILL.md': skillFile('good', 'Can be read.'), 'bad/SKILL.md!': '' },
  'acme/empty': { 'README.md': '# Nothing here' },
}

/** All files and folders. The `sha` of a folder stands for what is in it. */
function listTree(files: Record<string, string>) {
  const folders = new Set(Object.keys(files).flatMap(file => file.split('/').slice(0, -1).map((_, index, names) => names.slice(0, index + 1).join('/'))))
  const shaOf = (folder: string) => {
    const inside = Object.entries(files).filter(([file]) => file.startsWith(`${folder}/`)).map(([file, content]) => [file.slice(folder.length), content])
    return createHash('sha1').update(JSON.stringify(inside)).digest('hex')
  }
  return [
    ...[...folders].map(path => ({ type: 'tree', path, sha: shaOf(path) })),
    ...Object.keys(files).map(file => ({ type: 'blob', path: file.replace(/!$/, '') })),
  ]
}

/** What the program needs of GitHub: its API and, below the same address, the files as they are. "busy/…" is over its limit. */
export function startGitHub({ port }: { port?: number } = {}): Promise<StandIn> {
  return startStandIn(({ path }, response) => {
    const parts = path.split('?')[0]!.split('/').slice(1).map(decodeURIComponent)
    const isApi = parts[0] === 'repos'
    const [owner, name, ...rest] = isApi ? parts.slice(1) : parts
    const files = repositories[`${owner}/${name}`]
    if (owner === 'busy') {
      response.setHeader('x-ratelimit-remaining', '0')
      return sendJson(response, {}, 403)
    }
    if (!files)
      return sendJson(response, { message: 'Not Found' }, 404)
    if (!isApi) {
      const content = files[rest.slice(1).join('/')]
      return content === undefined ? response.writeHead(404).end() : response.end(content)
    }
    if (!rest.length)
      return sendJson(response, { default_branch: 'trunk' })
    return sendJson(response, { tree: listTree(files) })
  }, port)
}
