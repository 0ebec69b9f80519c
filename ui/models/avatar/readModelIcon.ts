const ADDRESS = /^(?:data:|https?:\/\/)/
const IMAGE_FILE = /\.(?:png|jpe?g|gif|svg|webp)$/i

/** What an icon value stands for: an address, one of the pictures that come with the program, or an icon's name. */
export function readModelIcon(icon: unknown): { image?: string, iconName?: string } {
  const value = typeof icon === 'string' ? icon.trim() : ''
  if (!value)
    return {}
  if (ADDRESS.test(value))
    return { image: value }
  if (IMAGE_FILE.test(value))
    return { image: value.startsWith('/') ? value : `/models-icons/${value}` }
  return { iconName: value }
}
