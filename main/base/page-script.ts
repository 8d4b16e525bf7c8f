import type { Script } from '../../platform/shell'

type Functions<Module> = {
  [Name in keyof Module as Module[Name] extends (...args: never[]) => unknown ? Name : never]: Module[Name]
}

type ArgumentsOf<Work> = Work extends (...args: infer Args) => unknown ? Args : never
type AnswerOf<Work> = Work extends (...args: never[]) => infer Answer ? Awaited<Answer> : never

interface PageScript<Module> {
  /** Returns a script that calls one of the module's functions; pass it to `run` of a page. */
  call<Name extends keyof Functions<Module> & string>(
    name: Name,
    ...args: ArgumentsOf<Module[Name]>
  ): Script<AnswerOf<Module[Name]>>
}

/**
 * Makes the functions of a module callable in a page. The module is imported as built text:
 *
 *     import text from '../../in-page/trial?text'
 *     const trial = pageScript<typeof import('../../in-page/trial')>(text)
 *     const filled = await page.run(trial.call('fillField', '#name', 'mina'))
 *
 * Arguments are plain data.
 */
export function pageScript<Module>(text: string): PageScript<Module> {
  return {
    call: (name, ...args) => `${text}[${JSON.stringify(name)}](...${literal(args)})`,
  }
}

/** Writes data as a text that the page parses. Whatever it contains, it cannot become code. */
function literal(args: readonly unknown[]): string {
  // JSON would turn a missing argument into null.
  const given = args.slice(0, args.findLastIndex((argument) => argument !== undefined) + 1)
  return `JSON.parse(${JSON.stringify(JSON.stringify(given))})`
}
