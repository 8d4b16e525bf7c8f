// Who may import whom. The linter reads this table; docs/architecture.md explains it.
import { readdirSync } from 'node:fs'
import { join } from 'node:path'

/** Rooms of one floor do not import each other's values, only their types. */
const floors = {
  app: ['app'],
  work: ['stores', 'orders', 'inquiries', 'automation', 'products', 'tasks', 'notices', 'mcp', 'agent'],
  service: ['smartstore', 'toss', 'st11', 'ownerclan'],
  market: ['market'],
  account: ['account'],
  diagnostics: ['diagnostics'],
  base: ['base'],
}

const rooms = Object.values(floors).flat()
for (const { name } of foldersIn('../main')) {
  if (!rooms.includes(name))
    throw new Error(`main/${name} has no floor: name it in the table of tools/floors.mjs.`)
}

/** Matches an import that climbs at least so many folders up and enters one of the named ones. */
const into = (steps, names) => `^(\\.\\./){${steps},}(main/)?(${names.join('|')})(/|$)`
const top = (...names) => `^(\\.\\./)+(${names.join('|')})(/|$)`

const rule = (patterns) => ({
  '@typescript-eslint/no-restricted-imports': ['error', { patterns }],
})

const neverOutside = (allowed, message) => ({
  regex: top(
    ...['main', 'platform', 'renderer', 'page-bridge', 'in-page', 'stand-ins', 'shared'].filter(
      (name) => !allowed.includes(name),
    ),
  ),
  message,
})

const bare = (message) => ({ regex: '^[^./]', message })

/** The folders of a room may be called like other rooms, which lie one step further up. */
const roomRules = (room) => [
  { files: [`main/${room}/*.ts`], rules: roomRule(room, 1) },
  { files: [`main/${room}/*/**/*.ts`], rules: roomRule(room, 2) },
]

function roomRule(room, steps) {
  const names = Object.keys(floors)
  const floor = names.findIndex((name) => floors[name].includes(room))
  const above = names.slice(0, floor).flatMap((name) => floors[name])
  const beside = floors[names[floor]].filter((name) => name !== room)
  const patterns = [
    {
      regex: top('renderer', 'stand-ins'),
      message: 'The main process reaches the page through shared/bridge-contract only.',
    },
    {
      regex: '^(\\.\\./)+(in-page|page-bridge)/[^?]*$',
      allowTypeImports: true,
      message: "Scripts for pages come as built text: import '…/in-page/<name>?text'.",
    },
  ]
  // A test in base/ needs a process that it can kill.
  if (room !== 'base') {
    patterns.push({
      regex: '^(node:)?child_process$',
      message: 'Run other programs with `shell.programs`, which ends them with their children.',
    })
  }
  if (room !== 'app') {
    patterns.push({
      regex: top('platform'),
      allowTypeImports: true,
      message: 'Take the shell, or a function out of it, through the constructor; import its types only.',
    })
  }
  if (above.length > 0) {
    patterns.push({
      regex: into(steps, above),
      message: `That room is on a higher floor: let main/app hand its function to main/${room}.`,
    })
  }
  if (beside.length > 0) {
    patterns.push({
      regex: into(steps, beside),
      allowTypeImports: true,
      message:
        'A neighbour on the same floor: import its types only, and take its functions as a dependency.',
    })
  }
  return rule(patterns)
}

/** The folders of the page's screens. */
const screens = foldersIn('../renderer')
  .map(({ name }) => name)
  .filter((name) => !['ui', 'frame', 'testing'].includes(name))

const forPages = [
  neverOutside(
    ['shared', 'renderer', 'in-page', 'page-bridge'],
    'Code for pages uses shared/ only; the main process is reached through the `kovela` object.',
  ),
  bare('Code for pages runs without Node and without packages.'),
]

export const floorRules = [
  {
    files: ['shared/**/*.ts'],
    rules: rule([
      neverOutside(
        ['shared'],
        'shared/ stands alone: both processes use it. Pass what it needs as an argument.',
      ),
      bare('shared/ uses no package and no Node module.'),
    ]),
  },
  { files: ['in-page/**/*.ts', 'page-bridge/**/*.ts', 'renderer/**/*.ts'], rules: rule(forPages) },
  {
    files: ['renderer/frame/**/*.ts', 'renderer/ui/**/*.ts'],
    rules: rule([
      ...forPages,
      {
        regex: top(...screens),
        message:
          'The home knows none of its screens: renderer.ts lists them, frame/home-parts.ts says what they get.',
      },
    ]),
  },
  {
    files: ['platform/**/*.ts'],
    rules: rule([
      neverOutside(['platform'], 'platform/ knows no word of the product: extend its port instead.'),
    ]),
  },
  {
    files: ['stand-ins/**/*.ts'],
    rules: rule([
      neverOutside(['shared', 'stand-ins'], 'A stand-in plays an outside service and knows shared/ only.'),
    ]),
  },
  ...rooms.flatMap(roomRules),
]

function foldersIn(place) {
  const entries = readdirSync(join(import.meta.dirname, place), { withFileTypes: true })
  return entries.filter((entry) => entry.isDirectory())
}
