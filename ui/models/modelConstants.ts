/** Limits and fixed names of the models' rooms. Times are in milliseconds. */

/** Servers on the own machine or network answer at once or not at all. */
export const LOCAL_LIST_TIMEOUT_MS = 3_000
/** The desktop process may still read the models folder; a stored list can stand in for its answer. */
export const MLX_WAIT_WITH_STORED_MODELS_MS = 1_500
export const MLX_WAIT_WITHOUT_MODELS_MS = 8_000

/** A list of providers counts as fresh for an hour. */
export const REGISTRY_FRESH_MS = 3_600_000

export const OPENAI_IMAGE_MODEL = /^(?:openai\/)?(?:gpt-image|chatgpt-image|dall-e)/i
export const XAI_IMAGE_MODEL = /^(?:x-ai\/)?grok-(?:\d-)?(?:image|imagine-image)/i
export const XAI_VIDEO_MODEL = /^(?:x-ai\/)?grok-(?:video|imagine-video)/i
export const GOOGLE_VIDEO_MODEL = /^(?:models\/)?(?:veo-|gemini-omni)/i

/** Marks the record of a paired server in its extras. */
export const HALYX_VENDOR_ID = 'vornHalyx'
export const HALYX_MARKER = 'vorn-halyx'

export const PRICES_ASSET = 'model-prices'
export const LOCAL_CATALOGUE_TIMEOUT_MS = 10_000
export const LOCAL_CATALOGUE_MAX_BYTES = 2 * 1024 * 1024

/** Kinds of providers that no selector offers: the proxy's own record has no models, those of its services have. */
export const HIDDEN_VENDORS = ['zivuCliProxy']
