/** Finds the JSON in what a model has written, and mends what models often get wrong in it. */
export function stripCodeFences(text: string): string {
  const thought = text.replaceAll(/<think>[^]*?<\/think>/gi, '').trim()
  let answer = thought.replace(/<think>[^]*$/i, '').trim()
  if (answer === '' || answer.startsWith('<')) {
    const found = jsonIn(text)
    if (found === undefined) return '{}'
    answer = found
  }
  const fenced = /```(?:json)?\s*([^]*?)```/i.exec(answer)?.[1]
  const json = (fenced ?? jsonIn(answer) ?? answer).trim()
  if (parses(json)) return json
  const quoted = json
    .replaceAll(/^[^\S\n]*\/\/.*\n?/gm, '')
    .replaceAll(/([{,]\s*)([A-Za-z_]\w*)\s*:/g, '$1"$2":')
  if (parses(quoted)) return quoted
  const single = quoted.replace(/^\{\s*(?=\{)/, '').replace(/\}\s*\}$/, '}')
  if (parses(single)) return single
  const pairs = [
    ...quoted.matchAll(/("[^"]*")\s*:\s*("(?:[^"\\]|\\.)*"|\[[^\]]*\]|\d+(?:\.\d+)?|true|false|null)/g),
  ]
  return pairs.length > 0 ? `{${pairs.map(([, key, value]) => `${key}: ${value}`).join(', ')}}` : quoted
}

/** From the first bracket that is closed somewhere to the last one that closes it. */
const jsonIn = (text: string) => /\{[^]*\}|\[[^]*\]/.exec(text)?.[0]

function parses(text: string): boolean {
  try {
    JSON.parse(text)
    return true
  } catch {
    return false
  }
}
