/** Who may import whom. The floors of `ui` stand on each other; none reaches up. */
const ground = '^ui/(core|data|kit)/'
const features = '^ui/(knowledge|engines|agent|tools|webdata|personas|prompts|context|media|explorer|cloud)/'

const forbid = (name, comment, from, to) => ({ name, comment, severity: 'error', from: { path: from }, to: { path: to } })

export default {
  forbidden: [
    { name: 'no-circles', comment: 'Two files that need each other are one, or miss a third.', severity: 'error', from: {}, to: { circular: true, viaOnly: { dependencyTypesNot: ['type-only', 'dynamic-import'] } } },
    forbid('main-without-ui', 'The desktop process runs without the page.', '^main/', '^(ui|workers)/'),
    forbid('ui-without-main', 'The page reaches the desktop process through desktopApi.', '^(ui|workers)/', '^main/'),
    forbid('shared-alone', 'Both processes load it.', '^shared/', '^(main|ui|workers|bridge)/'),
    forbid('ground-floor', 'core, data and kit use one another and nothing above.', ground, '^ui/(?!core/|data/|kit/)'),
    forbid('models', 'Models stand on the ground floor.', '^ui/models/', '^ui/(?!core/|data/|kit/|models/)'),
    forbid('chat', 'The chat stands on the models.', '^ui/chat/', '^ui/(?!core/|data/|kit/|models/|chat/)'),
    forbid('features', 'The shell shows the features, not the other way round.', features, '^ui/shell/'),
    forbid('no-barrels', 'Import from the file itself.', '^(main|ui|shared|bridge|workers)/', '/index\\.ts$'),
    forbid('no-test-code', 'The program runs without its tests.', '^(main|ui|shared|bridge|workers)/(?!.*\\.test\\.ts$|.*/testDisplay\\.ts$)', '^test/'),
  ],
  options: {
    doNotFollow: { path: 'node_modules' },
    exclude: { path: '\\.d\\.ts$' },
    tsPreCompilationDeps: true,
    enhancedResolveOptions: { conditionNames: ['import', 'default'], extensions: ['.ts', '.vue', '.mjs', '.js', '.json'] },
  },
}
