const ADDRESS = /^(?:data:|https?:\/\/)/
const IMAGE_FILE = /\.(?:png|jpe?g|gif|svg|webp)$/i
/** Pictures of earlier versions, which are icons now. */
const FORMER_PICTURES = new Map([
  ['qwen.png', 'IconQwen'],
  ['meta.png', 'IconMeta'],
  ['deepseek.png', 'IconDeepSeek'],
  ['deep-cogito.png', 'IconCogito'],
  ['mlx.png', 'IconMLX'],
  ['llamacpp.png', 'IconLlamaCpp'],
])

/** What an icon value stands for: an address, one of the pictures that come with the program, or an icon's name. */
export function readModelIcon(icon: unknown): { image?: string, iconName?: string } {
  const value = typeof icon === 'string' ? icon.trim() : ''
  if (!value)
    return {}
  if (ADDRESS.test(value))
    return { image: value }
  if (FORMER_PICTURES.has(value))
    return { iconName: FORMER_PICTURES.get(value) }
  if (IMAGE_FILE.test(value))
    return { image: value.startsWith('/') ? value : `/models-icons/${value}` }
  return { iconName: value }
}
