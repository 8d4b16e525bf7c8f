import { floorRules } from './tools/floors.mjs'

/**
 * Code for Node is type-checked together with the scripts for pages that it names, so the check takes these for known.
 * Most are names that a forgotten variable has.
 */
const browserNames = `
  document window self navigator localStorage sessionStorage location history
  name event status length origin parent top opener frames closed screen
  open close stop find focus blur print alert confirm prompt scroll
  addEventListener removeEventListener postMessage requestAnimationFrame
`

// oxlint-disable-next-line import/no-default-export -- the linter asks for it
export default {
  plugins: ['typescript', 'import', 'unicorn', 'oxc', 'promise', 'node'],
  categories: { correctness: 'error', suspicious: 'error' },
  rules: {
    'no-shadow': 'off',
    'unicorn/consistent-function-scoping': 'off',
    'import/no-cycle': 'error',
    'import/no-default-export': 'error',
    // The type check finds missing exports, and unlike this rule it understands `…?text`.
    'import/default': 'off',
    // A longer file has more than one subject: move one out, with its tests, into a file named after it.
    'max-lines': ['error', { max: 500 }],
    'typescript/no-floating-promises': 'error',
    'typescript/switch-exhaustiveness-check': 'error',
  },
  ignorePatterns: ['out', 'node_modules'],
  overrides: [
    ...floorRules,
    {
      files: ['main/**/*.ts', 'platform/**/*.ts', 'stand-ins/**/*.ts', 'tools/**/*.ts'],
      rules: { 'no-restricted-globals': ['error', ...browserNames.trim().split(/\s+/)] },
    },
    {
      files: ['in-page/**/*.ts'],
      rules: {
        'no-restricted-globals': [
          'error',
          {
            name: 'fetch',
            message: "Use `ownFetch`, or the request waits behind all those of the page's own.",
          },
        ],
      },
    },
    // Lists of facts about an outside service: splitting one would only scatter them.
    { files: ['shared/**/*-manifest.ts', 'shared/**/data/**/*.ts'], rules: { 'max-lines': 'off' } },
    // A test may bring the stand-ins and the neighbours that the room itself is handed.
    {
      files: ['**/*.test.ts', '**/*.d.ts', 'renderer/testing/**/*.ts'],
      rules: {
        'typescript/no-restricted-imports': 'off',
        'import/no-default-export': 'off',
        'no-restricted-globals': 'off',
      },
    },
  ],
}
