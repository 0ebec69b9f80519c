const LOOPBACK = /^https?:\/\/(?:localhost|127\.0\.0\.1|\[::1\])[:/]/i

/** A code as it is usually written, or else what follows the word "code". */
const CODES = [/(?<![\w-])[A-Z0-9]{4}-[A-Z0-9]{4}(?![\w-])/, /code[:\s]+([a-z0-9]{4}[-\s]?[a-z0-9]{4})\b/i]

/** The code that a sign-in wants to be typed in, from all that it has said so far. */
export function findDeviceCode(text: string): string | undefined {
  for (const pattern of CODES) {
    const match = pattern.exec(text)
    if (match)
      return (match[1] ?? match[0]).toUpperCase()
  }
}

/** The page on which a sign-in goes on. A last word without an end may still be growing. */
export function findVerificationAddress(text: string): string | undefined {
  const addresses = Array.from(text.matchAll(/https?:\/\/\S+(?=\s)/gi), ([address]) => address).filter(address => !LOOPBACK.test(address))
  const having = (part: string) => addresses.find(address => address.toLowerCase().includes(part, 'https://'.length))
  return having('/login/device') ?? having('/device') ?? having('/oauth') ?? addresses[0]
}
