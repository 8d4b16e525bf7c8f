/**
 * Returns the script that runs in the application's own page before its other scripts. It hides the connection from
 * the page, keeps shortcuts, dropped files and links from navigating the window away, and gives the bridge its
 * transport.
 */
export function appPageScript(door: string, bridge: string, largestMessage: number): string {
  return `(() => {
  const send = globalThis[${quote(door)}]
  delete globalThis[${quote(door)}]
  if (window !== window.top || location.protocol !== 'file:') return
  // Keep the originals: scripts of the page could replace these functions.
  const { parse, stringify } = JSON
  ${guard}
  const waiting = new Map()
  const listeners = new Map()
  let last = 0
  const shellTransport = Object.freeze({
    call: (channel, args) =>
      new Promise((resolve, reject) => {
        const id = ++last
        const text = stringify({ id, channel, args })
        if (text.length > ${largestMessage}) throw new RangeError('The request is too large.')
        waiting.set(id, { resolve, reject })
        send(text)
      }),
    listen: (channel, listener) => {
      const entry = { listener }
      if (!listeners.has(channel)) listeners.set(channel, new Set())
      listeners.get(channel).add(entry)
      return () => void listeners.get(channel).delete(entry)
    },
  })
  const unpack = async (packed) => {
    const bytes = Uint8Array.from(atob(packed), (letter) => letter.charCodeAt(0))
    const stream = new Response(bytes).body.pipeThrough(new DecompressionStream('gzip'))
    return new Response(stream).text()
  }
  const receive = (text, isPacked = false) => {
    if (isPacked) return unpack(text).then((whole) => receive(whole))
    const { id, channel, data, error } = parse(text)
    if (channel !== undefined) {
      for (const { listener } of [...(listeners.get(channel) ?? [])]) {
        try {
          listener(data)
        } catch (thrown) {
          reportError(thrown)
        }
      }
      return
    }
    const caller = waiting.get(id)
    waiting.delete(id)
    if (error === undefined) caller?.resolve(data)
    else caller?.reject(new Error(error))
  }
  // The main process fetches and deletes it as soon as it receives the empty message below.
  Object.defineProperty(globalThis, ${quote(door)}, { value: receive, configurable: true })
  send('')
  ;(${bridge}).expose(shellTransport, ${quote(process.platform)})
})()`
}

const quote = (text: string) => JSON.stringify(text)

const guard = `const openOutside = (address) => send(stringify({ outside: String(address) }))
  const place = (address) => String(address).split('#')[0]
  const followLink = (event) => {
    const link = event.target.closest?.('a[href]')
    if (!link || (place(link.href) === place(location.href) && event.type === 'click')) return
    event.preventDefault()
    if (event.button !== 2) openOutside(link.href)
  }
  for (const type of ['click', 'auxclick']) addEventListener(type, followLink, true)
  for (const type of ['dragover', 'drop', 'contextmenu']) {
    addEventListener(type, (event) => event.preventDefault(), true)
  }
  window.open = (address) => {
    openOutside(address)
    return null
  }
  const editing = /^(Arrow|Home|End)/
  const editingAlone = /^([acvxyz]|Backspace|Delete|Insert)$/i
  const zoom = /^[-+=0]$/
  addEventListener(
    'keydown',
    (event) => {
      const { key, altKey, shiftKey } = event
      // Leave alone: keys of the input method and of the system, and characters typed with the right Alt key.
      if (event.isComposing || event.keyCode === 229 || event.getModifierState('AltGraph')) return
      if (altKey && key === 'F4') return
      const command = event.ctrlKey || event.metaKey
      const allowed = command && !altKey && (editing.test(key) || zoom.test(key) || (!shiftKey && editingAlone.test(key)))
      if (allowed) return
      if (command || altKey || /^F\\d+$/.test(key) || (shiftKey && key === 'Escape')) event.preventDefault()
    },
    true,
  )`
