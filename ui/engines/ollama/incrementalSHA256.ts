const BLOCK_BYTES = 64

/** The first 32 bits of the fractional parts of the roots of the first primes. */
function fractionsOf(root: number, count: number): Uint32Array {
  const words: number[] = []
  for (let candidate = 2; words.length < count; candidate++) {
    let isPrime = true
    for (let divisor = 2; divisor * divisor <= candidate; divisor++)
      isPrime &&= candidate % divisor !== 0
    if (isPrime)
      words.push(fractionOf(candidate, root))
  }
  return Uint32Array.from(words)
}

/** JavaScript's numbers have too few digits for the fraction, so this searches the root in whole numbers, times 2 to the power of 32. */
function fractionOf(prime: number, root: number): number {
  const target = BigInt(prime) << BigInt(32 * root)
  let low = 0n
  let high = 1n << 40n
  while (high - low > 1n) {
    const middle = (low + high) / 2n
    if (middle ** BigInt(root) <= target)
      low = middle
    else
      high = middle
  }
  return Number(low & 0xFFFFFFFFn)
}

const CONSTANTS = fractionsOf(3, 64)
const START = fractionsOf(2, 8)

const rotate = (word: number, bits: number): number => (word >>> bits) | (word << (32 - bits))

/** SHA-256 for what is too large to be in memory at once: the browser's own wants all of it. */
export class IncrementalSHA256 {
  private readonly h = START.slice()
  /** What does not fill a block yet. */
  private readonly buffer = new Uint8Array(BLOCK_BYTES)
  private bufferLength = 0
  private totalLength = 0
  private readonly schedule = new Uint32Array(64)

  update(bytes: Uint8Array): void {
    this.totalLength += bytes.length
    let position = 0
    if (this.bufferLength > 0) {
      position = Math.min(BLOCK_BYTES - this.bufferLength, bytes.length)
      this.buffer.set(bytes.subarray(0, position), this.bufferLength)
      this.bufferLength += position
      if (this.bufferLength < BLOCK_BYTES)
        return
      this.processBlock(new DataView(this.buffer.buffer), 0)
      this.bufferLength = 0
    }
    const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
    for (; position + BLOCK_BYTES <= bytes.length; position += BLOCK_BYTES)
      this.processBlock(view, position)
    this.buffer.set(bytes.subarray(position))
    this.bufferLength = bytes.length - position
  }

  /** Answers the digest as Ollama writes it; nothing can be added afterwards. */
  finalize(): string {
    const bits = BigInt(this.totalLength) * 8n
    const padding = new Uint8Array((this.bufferLength < 56 ? 64 : 128) - this.bufferLength)
    padding[0] = 0x80
    new DataView(padding.buffer).setBigUint64(padding.length - 8, bits)
    this.update(padding)
    return `sha256:${[...this.h].map(word => word.toString(16).padStart(8, '0')).join('')}`
  }

  private processBlock(bytes: DataView, start: number): void {
    const { h, schedule: w } = this
    for (let i = 0; i < 16; i++)
      w[i] = bytes.getUint32(start + i * 4)
    for (let i = 16; i < 64; i++) {
      const early = w[i - 15]!
      const late = w[i - 2]!
      w[i] = w[i - 16]! + w[i - 7]! + (rotate(early, 7) ^ rotate(early, 18) ^ (early >>> 3)) + (rotate(late, 17) ^ rotate(late, 19) ^ (late >>> 10))
    }
    let a = h[0]!
    let b = h[1]!
    let c = h[2]!
    let d = h[3]!
    let e = h[4]!
    let f = h[5]!
    let g = h[6]!
    let last = h[7]!
    for (let i = 0; i < 64; i++) {
      const one = (last + (rotate(e, 6) ^ rotate(e, 11) ^ rotate(e, 25)) + ((e & f) ^ (~e & g)) + CONSTANTS[i]! + w[i]!) | 0
      const two = ((rotate(a, 2) ^ rotate(a, 13) ^ rotate(a, 22)) + ((a & b) ^ (a & c) ^ (b & c))) | 0
      last = g
      g = f
      f = e
      e = (d + one) | 0
      d = c
      c = b
      b = a
      a = (one + two) | 0
    }
    h[0]! += a
    h[1]! += b
    h[2]! += c
    h[3]! += d
    h[4]! += e
    h[5]! += f
    h[6]! += g
    h[7]! += last
  }
}
