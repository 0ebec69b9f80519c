/**
 * Builds one long Markdown text from a title and six numbered copies of the same section. Each
 * copy starts and ends with a line break, so joining them without a separator still leaves a blank
 * line before every heading. Within the template literal, backticks and backslashes are escaped:
 * `\\,` arrives as `\,` in the formula. The two blank lines in the Python block are part of the
 * sample.
 */
function section(number: number) {
  return `
## ${number}. How the limiter behaves

A token bucket separates the *burst* from the **rate**. After a quiet spell a client may spend everything at once, then it falls back to the refill rate. See [the notes](https://example.invalid/notes) for \`take()\`.

| Limiter | Burst in 2 s | Hourly ceiling | State per client |
|---|---|---|---|
| Fixed window | 100 | 180,000 | 8 bytes |
| Token bucket | 400 | 180,300 | 16 bytes |

\`\`\`ts
export function take(bucket: Bucket, now: number): boolean {
  const refilled = bucket.tokens + (now - bucket.at) * RATE

  bucket.tokens = Math.min(CAPACITY, refilled)
  return bucket.tokens >= 1
}
\`\`\`

\`\`\`python
def take(bucket, now):
    bucket.tokens = min(CAPACITY, bucket.tokens + (now - bucket.at) * RATE)


    return bucket.tokens >= 1
\`\`\`

Let $b$ be the size and $r$ the refill rate. Within $t$ seconds a client can send at most

$$
N(t) = b + r\\,t
$$

1. the burst, $N(2) = 400$;
2. the hourly ceiling.
   - measured on Monday
   - and again on Friday

> What the clients notice: nothing, as long as they reconnect one at a time.

\`\`\`mermaid
graph LR
  Client --> Limiter --> Service
  Limiter -->|too many| Refusal
\`\`\`
`
}

/** A long reply with everything that a renderer meets. */
export const markdownReply = `# Burst limits for the ingest API\n${Array.from({ length: 6 }, (_, index) => section(index + 1)).join('')}`
