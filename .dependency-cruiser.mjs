/** Who may import whom. The floors of `ui` stand on each other; none reaches up. */
const ground = 'core|data'
/**
 * An alternation without brackets, so a pattern must wrap it in a group, as in `(${floors})/`. A
 * name added here opens that folder to the chat and to the rooms of `rooms`, and takes it out of
 * `other-rooms`; it then needs a `forbid` line of its own to limit what it imports.
 */
const floors = `${ground}|kit|models|chat`

/** The rooms above the chat that use others, each with these. A room that is not listed uses no others, and `shell` uses all. */
const rooms = {
  prompts: ['context'],
  knowledge: ['context', 'webdata'],
  personas: ['context', 'tools', 'webdata', 'knowledge', 'prompts'],
  presets: ['context', 'prompts', 'personas'],
  media: ['context'],
  agent: ['context', 'prompts', 'personas'],
  explorer: ['engines'],
}

/**
 * `from` and `to` are regular expressions on file paths, and an import is an error when both
 * match. "Nothing but these" is therefore written as a negative lookahead: for the kit,
 * `^ui/(?!(core|data|kit)/)` matches `ui/chat/a.ts`, which is refused, but not `ui/data/a.ts`. The
 * slash after the group keeps a folder whose name merely begins with `kit` from passing as the
 * kit.
 */
const forbid = (name, comment, from, to) => ({ name, comment, severity: 'error', from: { path: from }, to: { path: to } })

/**
 * The entry `prompts: ['context']` becomes the target
 * `^ui/(?!(core|data|kit|models|chat|prompts|context)/)`; the room's own name is in it, or its
 * files could not import each other. In `other-rooms`, `areas` and the two rules on import style,
 * `$1` stands for the folder captured in `from`, so groups before that capture must stay
 * non-capturing. Imports of types count too, through `tsPreCompilationDeps`, except where a rule
 * leaves out `type-only`.
 */
export default {
  forbidden: [
    { name: 'no-circles', comment: 'Two files that need each other are one, or miss a third.', severity: 'error', from: {}, to: { circular: true, viaOnly: { dependencyTypesNot: ['type-only', 'dynamic-import'] } } },
    forbid('main-without-ui', 'The desktop process runs without the page.', '^main/', '^(ui|workers)/'),
    forbid('ui-without-main', 'The page reaches the desktop process through desktopApi.', '^(ui|workers)/', '^main/'),
    forbid('shared-alone', 'Both processes load it.', '^shared/', '^(main|ui|workers|bridge)/'),
    forbid('core', 'core uses no other room.', '^ui/core/', '^ui/(?!core/)'),
    forbid('data', 'Data stand on core.', '^ui/data/', `^ui/(?!(${ground})/)`),
    forbid('kit', 'The kit stands on the ground floor.', '^ui/kit/', `^ui/(?!(${ground}|kit)/)`),
    forbid('models', 'Models stand on the kit.', '^ui/models/', `^ui/(?!(${ground}|kit|models)/)`),
    forbid('chat', 'The chat stands on the models.', '^ui/chat/', `^ui/(?!(${floors})/)`),
    ...Object.entries(rooms).map(([room, others]) =>
      forbid(room, 'A room uses the floors below it and the rooms listed above; the others meet it through a registry.', `^ui/${room}/`, `^ui/(?!(${[floors, room, ...others].join('|')})/)`)),
    forbid('other-rooms', 'A room that is not listed above uses the floors below it alone.', `^ui/(?!(?:${floors}|${Object.keys(rooms).join('|')}|shell)/)([^/]+)/`, `^ui/(?!(${floors}|$1)/)`),
    forbid('areas', 'Areas of the desktop process meet in main/index.ts alone.', '^main/(?!host/|shell/|storage/|threads/)([^/]+)/', '^main/(?!host/|shell/|storage/|threads/|$1/)[^/]+/'),
    { name: 'own-room', comment: 'Within a room files are imported relatively.', severity: 'error', from: { path: '^((?:main|ui)/[^/]+)/' }, to: { path: '^$1/', dependencyTypes: ['aliased-subpath-import'] } },
    { name: 'other-rooms-by-name', comment: 'Files of other rooms are imported by "#".', severity: 'error', from: { path: '^((?:main|ui)/[^/]+)/' }, to: { path: '^(?:main|ui)/[^/]+/', pathNot: '^$1/', dependencyTypesNot: ['aliased-subpath-import'] } },
    forbid('no-barrels', 'Import from the file itself.', '^(main|ui|shared|bridge|workers)/', '^(?!node_modules).*/index\\.ts$'),
    { name: 'packages-of-releases', comment: 'A release brings the packages under "dependencies" alone.', severity: 'error', from: { path: '^(main|shared|bridge)/', pathNot: '\\.test\\.ts$' }, to: { dependencyTypes: ['npm-dev'], dependencyTypesNot: ['type-only'] } },
    forbid('no-test-code', 'The program runs without its tests.', '^(main|ui|shared|bridge|workers)/(?!.*\\.test\\.ts$)', '^test/'),
  ],
  options: {
    doNotFollow: { path: 'node_modules' },
    exclude: { path: '\\.d\\.ts$' },
    tsPreCompilationDeps: true,
    enhancedResolveOptions: { conditionNames: ['import', 'default'], extensions: ['.ts', '.vue', '.mjs', '.js', '.json'] },
  },
}
