import hooks from 'eslint-plugin-react-hooks'
import regexp from 'eslint-plugin-regexp'
import tseslint from 'typescript-eslint'
import { importCycles } from './scripts/import-cycles.mjs'
import { layers } from './scripts/layers.mjs'

const ketrel = { rules: { layers, 'import-cycles': importCycles } }

// What a user chose may lie on a network share that goes silent, and whoever touches it is then held until it is
// back. So the application process leaves that to `src/desktop/files/in-file-process.ts` and `start-program.ts`.
const HELD =
  'Use in-file-process.ts or start-program.ts: the path may lie on a drive that does not answer.'
const runInFileProcess = [
  'src/{desktop,main}/**/*-disk.ts',
  'src/desktop/files/*.ts',
  'src/main/backup/assert-own-files.ts',
  'src/main/workspace/{confine-path,known-files,read-workspace,text-file}.ts',
]
const touchOnlyOwnFiles = [
  'src/desktop/create-desktop-shell.ts',
  'src/desktop/browser/{find-browser,former-browser,snap-browser,start-browser}.ts',
  'src/desktop/dialogs/recent-folders.ts',
  'src/desktop/system/{helper-process,instance-lock,keychain,shell-facts,system-actions,user-folders}.ts',
  'src/desktop/window/{files-place,page-files,stage,window-look}.ts',
  'src/main/boot.ts',
  'src/main/ai/agents/{agent-folder,claude-code/run-claude-code,models/manifest-store}.ts',
  'src/main/ai/models/list-models.ts',
  'src/main/backup/tls-files.ts',
  'src/main/files/{may-remove-by-age,owner-only,write-file-atomic}.ts',
  'src/main/handlers/recovery-handlers.ts',
  'src/main/launch/{lasting-node,launcher}.ts',
  'src/main/log/log-file.ts',
  'src/main/mcp/{bridge/find-server,server/endpoint-files}.ts',
  'src/main/recovery/*.ts',
  'src/main/store/open-database.ts',
  'src/main/support/read-tail.ts',
  'src/main/updates/**/*.ts',
  'src/main/window/main-window.ts',
]

export default tseslint.config(
  { ignores: ['dist*/', 'node_modules/'] },
  {
    files: ['**/*.ts', '**/*.tsx'],
    extends: [tseslint.configs.recommended],
    languageOptions: { parserOptions: { projectService: true } },
    plugins: { regexp },
    rules: {
      // One text of a megabyte would otherwise freeze the process that reads it.
      'regexp/no-super-linear-backtracking': ['error', { report: 'potential' }],
      'regexp/no-super-linear-move': 'error',
      // A misspelt optional field in them compiles.
      'no-restricted-syntax': [
        'error',
        {
          selector: 'ObjectExpression > SpreadElement > ObjectExpression',
          message: 'Write the fields out: the compiler does not check their names within a spread.',
        },
        {
          selector: 'JSXSpreadAttribute > ObjectExpression',
          message:
            'Write the attributes out: the compiler does not check their names within a spread.',
        },
      ],
      '@typescript-eslint/no-floating-promises': 'error',
      '@typescript-eslint/switch-exhaustiveness-check': [
        'error',
        { considerDefaultExhaustiveForUnions: true },
      ],
      '@typescript-eslint/no-unused-vars': [
        'error',
        { argsIgnorePattern: '^_', varsIgnorePattern: '^_', caughtErrorsIgnorePattern: '^_' },
      ],
    },
  },
  {
    files: ['src/workbench/**/*.{ts,tsx}'],
    ignores: ['**/*.test.{ts,tsx}'],
    plugins: { ketrel },
    rules: { 'ketrel/layers': 'error' },
  },
  {
    files: ['src/**/*.{ts,tsx}'],
    plugins: { ketrel },
    rules: { 'ketrel/import-cycles': 'error' },
  },
  {
    files: ['src/workbench/**/*.{ts,tsx}'],
    plugins: { 'react-hooks': hooks },
    rules: { 'react-hooks/rules-of-hooks': 'error', 'react-hooks/exhaustive-deps': 'error' },
  },
  {
    files: ['src/{desktop,main}/**/*.ts'],
    ignores: ['**/*.test.ts', ...runInFileProcess, ...touchOnlyOwnFiles],
    rules: {
      '@typescript-eslint/no-restricted-imports': [
        'error',
        ...['fs', 'fs/promises', 'child_process'].flatMap((name) => [
          { name, message: HELD, allowTypeImports: true },
          { name: `node:${name}`, message: HELD, allowTypeImports: true },
        ]),
      ],
    },
  },
)
