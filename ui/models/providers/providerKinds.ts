const OLLAMA_COMPATIBLE = new Set(['vornLocal', 'ollamaRemote', 'vornRemote', 'vornPelloreProxy'])

/** Vendors that speak Ollama's protocol: their models are always listed live and cost nothing. */
export const isOllamaCompatibleProvider = (vendorId: string | null | undefined): boolean => OLLAMA_COMPATIBLE.has(vendorId ?? '')

/** The CLI proxy has one vendor id for each coding service that the user is signed in to. */
export const isZivuCliProxyProvider = (vendorId: string | null | undefined): boolean => /^zivuCliProxy(?:-|$)/.test(vendorId ?? '')
