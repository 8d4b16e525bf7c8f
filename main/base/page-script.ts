import type { Script } from '../../platform/shell'

type Functions<Module> = {
  [Name in keyof Module as Module[Name] extends (...args: never[]) => unknown ? Name : never]: Module[Name]
}

type ArgumentsOf<Work> = Work extends (...args: infer Args) => unknown ? Args : never
type AnswerOf<Work> = Work extends (...args: never[]) => infer Answer ? Awaited<Answer> : never

export interface PageScript<Module> {
  /** The text of a script that calls one of the module's functions; for `run` of a page. */
  call<Name extends keyof Functions<Module> & string>(
    name: Name,
    ...args: ArgumentsOf<Module[Name]>
  ): Script<AnswerOf<Module[Name]>>
}

/**
 * The functions of a module that was built to text, to be run in a page:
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

/** Data becomes one text in quotes that the page parses: nothing in it can end the text and run. */
function literal(args: readonly unknown[]): string {
  // JSON would turn an argument that was left out into null.
  const given = args.slice(0, args.findLastIndex((argument) => argument !== undefined) + 1)
  return `JSON.parse(${JSON.stringify(JSON.stringify(given))})`
}
