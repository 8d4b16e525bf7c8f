// Modules imported as `…?text` are built to the text of one script expression whose value holds their exports, so
// that they can run where no module loader is: inside marketplace pages, and before the page's own scripts.
import { existsSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { build } from 'esbuild'
import { constants } from './constants.mjs'

/** The text of the module at this path, with everything it imports. */
export async function textOfModule(path, { release = false } = {}) {
  const result = await build({
    entryPoints: [path],
    bundle: true,
    write: false,
    format: 'iife',
    globalName: 'exported',
    platform: 'browser',
    target: 'chrome120',
    charset: 'utf8',
    legalComments: 'none',
    define: constants(release),
    metafile: true,
  })
  const code = result.outputFiles[0].text.trimEnd()
  return {
    text: `(() => { ${code}\nreturn exported })()`,
    files: Object.keys(result.metafile.inputs).map((file) => resolve(file)),
  }
}

const source = (importer, request) => {
  const path = resolve(dirname(importer), request.slice(0, -'?text'.length))
  return existsSync(`${path}.ts`) ? `${path}.ts` : path
}

export const textModulesForEsbuild = (options) => ({
  name: 'text-modules',
  setup(build) {
    build.onResolve({ filter: /\?text$/ }, ({ importer, path }) => ({
      path: source(importer, path),
      namespace: 'text-module',
    }))
    build.onLoad({ filter: /.*/, namespace: 'text-module' }, async ({ path }) => {
      const { text, files } = await textOfModule(path, options)
      return { contents: text, loader: 'text', watchFiles: files }
    })
  },
})

export const textModulesForVitest = () => ({
  name: 'text-modules',
  enforce: 'pre',
  resolveId: (request, importer) =>
    importer !== undefined && request.endsWith('?text')
      ? `\0text-module:${source(importer, request)}`
      : undefined,
  async load(id) {
    if (!id.startsWith('\0text-module:')) return undefined
    const { text, files } = await textOfModule(id.slice('\0text-module:'.length))
    for (const file of files) this.addWatchFile(file)
    return `export default ${JSON.stringify(text)}`
  },
})
