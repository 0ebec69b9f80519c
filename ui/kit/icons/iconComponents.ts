/*
 * Turns an icon name into what the icon renderer draws: text for an icon of a published set, or a
 * Vue component for a drawing of its own. resolveIcon looks the name up in the table; text, or a
 * name without an entry, goes straight back to the caller. A loader is wrapped once by
 * svgComponent and then kept in a map that lives as long as the module, so that repeated calls
 * with one name share one component.
 */
import type { Component } from 'vue'
import { defineAsyncComponent, h } from 'vue'

/**
 * What a dynamic import with `?raw` gives: the default export is the text of the file, not its
 * address. It is a function, so building the table below starts no import.
 */
type SvgModule = () => Promise<{ default: string }>

/**
 * The application's own icon names. A text names the published icon that draws it; a loader
 * brings a mark that no set has, in a chunk of its own, the first time it is drawn.
 */
export const ICON_COMPONENTS: Record<string, string | SvgModule> = {
  // The product and its siblings.
  IconVorn: () => import('./drawn/vorn.svg?raw'),
  // Each path is written out in full, because the bundler can only make a chunk for an import
  // whose path it can read in the source.
  IconVornPellore: () => import('./drawn/vorn-pellore.svg?raw'),
  IconHalyx: () => import('./drawn/halyx.svg?raw'),

  // Model providers, families and services.
  IconOpenAI: () => import('@lobehub/icons-static-svg/icons/openai.svg?raw'),
  IconOpenAICompatible: 'tabler:api',
  IconClaude: () => import('@lobehub/icons-static-svg/icons/claude.svg?raw'),
  IconGemini: () => import('@lobehub/icons-static-svg/icons/gemini.svg?raw'),
  IconXAI: () => import('@lobehub/icons-static-svg/icons/xai.svg?raw'),
  IconMeta: () => import('@lobehub/icons-static-svg/icons/meta.svg?raw'),
  // The key is the program's own name and the file name belongs to the package. The two may
  // differ, so a file renamed there needs a change only here.
  IconCogito: () => import('@lobehub/icons-static-svg/icons/deepcogito.svg?raw'),
  IconAWS: () => import('@lobehub/icons-static-svg/icons/aws.svg?raw'),
  IconAzure: () => import('@lobehub/icons-static-svg/icons/azure.svg?raw'),
  IconCohere: () => import('@lobehub/icons-static-svg/icons/cohere.svg?raw'),
  IconDeepSeek: () => import('@lobehub/icons-static-svg/icons/deepseek.svg?raw'),
  IconGroq: () => import('./drawn/groq.svg?raw'),
  IconMistral: () => import('@lobehub/icons-static-svg/icons/mistral.svg?raw'),
  IconQwen: () => import('@lobehub/icons-static-svg/icons/qwen.svg?raw'),
  IconZAI: () => import('@lobehub/icons-static-svg/icons/zai.svg?raw'),
  IconCerebras: () => import('@lobehub/icons-static-svg/icons/cerebras.svg?raw'),
  IconMinimax: () => import('@lobehub/icons-static-svg/icons/minimax.svg?raw'),
  IconPerplexity: () => import('@lobehub/icons-static-svg/icons/perplexity.svg?raw'),
  IconOpenRouter: () => import('@lobehub/icons-static-svg/icons/openrouter.svg?raw'),
  IconKimi: () => import('@lobehub/icons-static-svg/icons/kimi.svg?raw'),
  IconAntigravity: () => import('@lobehub/icons-static-svg/icons/antigravity.svg?raw'),
  IconGitHubCopilot: () => import('@lobehub/icons-static-svg/icons/githubcopilot.svg?raw'),
  IconHuggingFace: () => import('@lobehub/icons-static-svg/icons/huggingface.svg?raw'),
  IconGranite: () => import('@lobehub/icons-static-svg/icons/ibm.svg?raw'),

  // Local engines and model tools.
  IconOllama: () => import('@lobehub/icons-static-svg/icons/ollama.svg?raw'),
  IconLMStudio: () => import('@lobehub/icons-static-svg/icons/lmstudio.svg?raw'),
  IconLlamaCpp: 'tabler:cpu',
  IconMLX: () => import('@lobehub/icons-static-svg/icons/apple.svg?raw'),
  IconZivu: 'tabler:terminal-2',

  // Search, web data and retrieval.
  IconBrave: () => import('@lobehub/icons-static-svg/icons/brave.svg?raw'),
  IconTavily: () => import('@lobehub/icons-static-svg/icons/tavily.svg?raw'),
  IconExa: () => import('@lobehub/icons-static-svg/icons/exa.svg?raw'),
  IconSearXng: () => import('@lobehub/icons-static-svg/icons/searxng-color.svg?raw'),
  IconEcosia: 'tabler:tree',
  IconJina: () => import('@lobehub/icons-static-svg/icons/jina.svg?raw'),

  // Platforms, storage, tool catalogues, editors and agents.
  IconLinux: 'ph:linux-logo',
  IconIntel: 'file-icons:intel',
  IconNvidia: () => import('@lobehub/icons-static-svg/icons/nvidia.svg?raw'),
  IconDigitalOcean: () => import('@lobehub/icons-static-svg/icons/digitalocean.svg?raw'),
  IconVultr: 'tabler:server-2',
  IconBackblaze: 'tabler:flame',
  IconMicrosoftEntra: () => import('@lobehub/icons-static-svg/icons/microsoft-color.svg?raw'),
  IconPostgresql: 'tabler:database',
  IconSqlite: 'file-icons:sqlite',
  IconMcp: () => import('@lobehub/icons-static-svg/icons/mcp.svg?raw'),
  IconSmithery: () => import('@lobehub/icons-static-svg/icons/smithery.svg?raw'),
  IconZed: 'simple-icons:zedindustries',
  IconOpenCode: () => import('@lobehub/icons-static-svg/icons/opencode.svg?raw'),

  // The application's own features.
  IconAgentMode: 'tabler:robot',
  IconAutoResponder: 'tabler:message-bolt',
  IconAlwaysOnTop: 'tabler:picture-in-picture-top',
  IconBranchDelete: 'tabler:git-branch-deleted',
  IconCombine: 'tabler:arrows-join',
  IconDollarIn: 'tabler:moneybag-move-back',
  IconDollarOut: 'tabler:moneybag-move',
  IconFilePlus: 'tabler:file-plus',
  IconFold: 'tabler:fold',
  IconUnfold: 'tabler:fold-down',
  IconForgeWrite: 'tabler:writing',
  IconGitDiff: 'tabler:git-compare',
  IconKeyring: 'tabler:key',
  IconKnowledgeStack: 'tabler:stack-2',
  IconKnowledgeStackBasicInfo: 'tabler:info-square',
  IconKnowledgeStackChunksVisualizer: 'tabler:chart-dots-3',
  IconKnowledgeStackFiles: 'tabler:files',
  IconKnowledgeStackFolders: 'tabler:folders',
  IconKnowledgeStackNotes: 'tabler:notes',
  IconKnowledgeStackPlus: 'tabler:stack-push',
  IconLiveContext: 'tabler:broadcast',
  IconLocalSetup: 'tabler:device-desktop-cog',
  IconModelSquad: 'tabler:topology-star-3',
  // Own drawings pass through the same parser as the marks from the package, so such a file must
  // be well-formed XML with an `svg` root that carries what the icon needs, its `viewBox` for
  // example.
  IconPaperClipCheck: () => import('./drawn/paper-clip-check.svg?raw'),
  IconPaperClipPlus: () => import('./drawn/paper-clip-plus.svg?raw'),
  IconPaperClipUpload: () => import('./drawn/paper-clip-upload.svg?raw'),
  IconPaperClipX: () => import('./drawn/paper-clip-x.svg?raw'),
  IconPromptsLibrary: 'tabler:books',
  IconPromptsStudio: 'tabler:pencil-star',
  IconQuickAccess: 'tabler:bolt',
  IconRemote: 'tabler:cloud',
  IconSparkSplit: 'tabler:sparkles',
  IconTaskList: 'tabler:list-check',
  IconToolbox: 'tabler:tools',
  IconTurnstile: 'tabler:playlist',
  IconTurnstileAdd: 'tabler:playlist-add',
  IconTurnstileQueuedMessages: 'tabler:clock-play',
  IconTurnstileRun: 'tabler:player-track-next',
  IconVault: 'tabler:shield-lock',
  IconYouTubePlus: 'tabler:brand-youtube',
  Icon6DotsRotate: 'svg-spinners:6-dots-rotate',
}

/**
 * The component made for each loader, by icon name. The same object must come back for the same
 * name: Vue takes a new component object for another component and would unmount and mount the
 * icon whenever its parent is drawn again.
 */
const loaded = new Map<string, Component>()

/** The drawing becomes an element of its own, so that it takes size and colour like any other icon. */
function svgComponent(load: SvgModule): Component {
  // Vue calls this function when the icon is first rendered, not when the component is made.
  // Loading and parsing happen here once, and all later icons of that name use the result.
  return defineAsyncComponent(async () => {
    const { default: text } = await load()
    // Parsed as XML, so that names such as `viewBox` keep their capitals. Broken text throws
    // nothing here: the parser answers with a document that describes the error.
    const drawing = new DOMParser().parseFromString(text, 'image/svg+xml').documentElement
    // Browsers show the title of a drawing as a tooltip, which would compete with the hint of the
    // button around it.
    drawing.querySelector('title')?.remove()
    const attributes = Object.fromEntries([...drawing.attributes].map(({ name, value }) => [name, value]))
    // The order of the keys matters: a `class` or `aria-hidden` from the file is replaced by the
    // one given here. The function is itself a component without declared props, so Vue passes on
    // a parent's class, style and listeners to the `svg` element, and the parent's class is added
    // to `iconify`.
    return () => h('svg', { ...attributes, 'class': 'iconify', 'aria-hidden': 'true', 'innerHTML': drawing.innerHTML })
  })
}

/** What the kit's icon renderer takes for one of the names used in the program: "tabler:folder" or "IconToolbox". */
export function resolveIcon(name: string): string | Component {
  // Three cases: "IconToolbox" gives "tabler:tools", "tabler:folder" has no entry and is returned
  // unchanged, and "IconVorn" gives a loader, which goes on below.
  const source = ICON_COMPONENTS[name]
  if (source === undefined || typeof source === 'string')
    return source ?? name
  // Making the component fetches nothing yet, so a name can be resolved before it is known whether
  // the icon will be drawn.
  const known = loaded.get(name) ?? svgComponent(source)
  loaded.set(name, known)
  return known
}
