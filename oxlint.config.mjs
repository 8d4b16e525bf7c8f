import { floorRules } from './tools/floors.mjs'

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
    'typescript/no-floating-promises': 'error',
    'typescript/switch-exhaustiveness-check': 'error',
  },
  ignorePatterns: ['out', 'node_modules'],
  overrides: [
    ...floorRules,
    // A test may bring the stand-ins and the neighbours that the room itself is handed.
    {
      files: ['**/*.test.ts', '**/*.d.ts'],
      rules: { 'typescript/no-restricted-imports': 'off', 'import/no-default-export': 'off' },
    },
  ],
}
