import { compileFunction } from 'node:vm'
import type { Clock } from '../../main/base/clock'
import type { RunOptions } from '../../platform/shell'
import type { LoginForm } from './login-form'
import { pageFetch } from './page-fetch'
import { createElement, createImageBitmap } from './page-pictures'
import { pageTime } from './page-time'
import type { SimulatedSession } from './session'

interface DocumentDeps {
  session: SimulatedSession
  clock: Clock
  url: URL
  html: string
  form?: LoginForm
}

type ScriptOptions = Pick<RunOptions, 'sendOnce'> & { world?: string }

/** Our scripts see nothing of Node, as in a browser. */
const NOT_IN_PAGES = ['process', 'Buffer', 'global', 'setImmediate', 'clearImmediate', 'setInterval']

/**
 * What one document of a page gives to the scripts that we run in it. Its own scripts don't run, and it has no elements
 * but those of a login form.
 */
export class PageDocument {
  readonly #end = new AbortController()
  /** The script objects of the page, and of each isolated world. */
  readonly #worlds = new Map<string, object>()

  /** How many scripts run whose changes must be sent once. */
  #sendingOnce = 0

  constructor(private readonly deps: DocumentDeps) {}

  /** Aborted when the page shows another document or closes. */
  get ended(): AbortSignal {
    return this.#end.signal
  }

  end(reason: Error) {
    this.#end.abort(reason)
  }

  /** Returns the value of a script. A script that never ends blocks the whole process. */
  async run(script: string, { world = '', sendOnce = false }: ScriptOptions = {}): Promise<unknown> {
    const scope = this.#worlds.get(world) ?? this.#scope()
    this.#worlds.set(world, scope)
    if (!sendOnce) return evaluate(scope, script)
    this.#sendingOnce++
    try {
      return await evaluate(scope, script)
    } finally {
      this.#sendingOnce--
    }
  }

  #scope(): object {
    const { session, clock, url, html, form } = this.deps
    const sendsOnce = () => this.#sendingOnce > 0
    const send = pageFetch({ session, url, ended: this.ended, sendsOnce })
    const scope: object = Object.assign(Object.create(null), {
      ...Object.fromEntries(NOT_IN_PAGES.map((name) => [name, undefined])),
      ...pageTime(clock, this.ended),
      createImageBitmap,
      location: url,
      ...form?.names,
      document: { ...documentOf(html, url), ...form?.elements },
      DOMParser: class {
        parseFromString = (text: string) => documentOf(text, url)
      },
      fetch: (...request: Parameters<typeof fetch>) => this.#whileThere(send(...request)),
    })
    return Object.assign(scope, { globalThis: scope, window: scope, self: scope })
  }

  /** In a page that has gone no script goes on, not even to handle an error. */
  #whileThere<Answer>(work: Promise<Answer>): Promise<Answer> {
    const isThere = () => !this.ended.aborted
    return new Promise((resolve, reject) => {
      work.then(
        (answer) => isThere() && resolve(answer),
        (error) => isThere() && reject(error),
      )
    })
  }
}

const evaluated = compileFunction('with (arguments[0]) return eval(arguments[1])')
const DATA = /JSON\.parse\(("(?:[^"\\]|\\.)*")\)/g

/**
 * Has the value of a script that sees these names, as in a browser's console. Its data is handed to it apart: a script
 * that is the same to the letter as one before need not be compiled again.
 */
function evaluate(scope: object, script: string): unknown {
  const data: string[] = []
  const same = script.replaceAll(
    DATA,
    (_, text: string) => `JSON.parse(arguments[2][${data.push(text) - 1}])`,
  )
  return evaluated(
    scope,
    same,
    data.map((text) => JSON.parse(text)),
  )
}

/** As much of a document as our scripts read. */
const documentOf = (html: string, base: URL) => ({
  documentElement: { outerHTML: html },
  scripts: [...html.matchAll(/<script[^>]* src="([^"]+)"/g)].map(([, source = '']) => ({
    src: new URL(source, base).href,
    getAttribute: () => source,
  })),
  querySelector: () => null,
  createElement,
})
