import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { atEnd } from '../../../../../tests/support/at-end'
import {
  installAgent,
  installScript,
  plainLoginShell,
} from '../../../../../tests/support/coding-agents'
import { selectDescriptor, type ModelOptionId } from '../../../../shared/ai/agent-models'
import type { AiCliProvider } from '../../../../shared/ai/cli-agents'
import type { AiModelSchema } from '../../../../shared/ai/model-list'
import { builtInManifest } from '../../../../shared/ai/model-manifest'
import { AgentModels } from './agent-models'
import { claudeCodeModels } from './claude-code-models'
import { codexModels } from './codex-models'
import { ManifestStore } from './manifest-store'
import { claudeCodeChoices, codexChoices } from './run-choices'

const emptyFolder = mkdtempSync(join(tmpdir(), 'ketrel-agent-models-'))
atEnd(() => rmSync(emptyFolder, { recursive: true }))
vi.stubEnv('SHELL', plainLoginShell())
const newModels = () =>
  new AgentModels(new ManifestStore({ cachePath: join(emptyFolder, 'none'), address: undefined }))

const manifest = builtInManifest()
const ids = (models: readonly AiModelSchema[]) => models.map(({ id }) => id)
const optionsOf = (model: AiModelSchema | undefined, id: ModelOptionId) =>
  selectDescriptor(model, id)?.options.map(({ label, isDefault }) => label + (isDefault ? '*' : ''))

test('Codex lists what the account offers once it has fetched that, and is not asked again', async () => {
  const { path } = installAgent('codex', '')
  const models = newModels()
  const program = { provider: 'codex', chosenPath: path } as const
  const saved = { model: '', effort: 'high', speed: 'fast' }
  await expect(models.choicesFor(program, saved, emptyFolder)).resolves.toMatchObject({
    effort: 'high',
  })

  const list = await models.list(program, { emptyFolder })
  expect(list).toMatchObject({ source: 'live', origin: { kind: 'codex', cliVersion: '0.177.3' } })
  expect(list.models.map(({ name }) => name)).toEqual(['GPT-6 Astra', 'GPT-5.5'])
  expect(optionsOf(list.models[0], 'effort')).toEqual(['Low', 'Medium*', 'High'])
  expect(optionsOf(list.models[0], 'serviceTier')).toEqual(['Standard*', 'Fast'])
  expect(list.models[1]).toMatchObject({ isLegacy: true })
  await expect(models.list(program, { emptyFolder })).resolves.toBe(list)
  await expect(models.list(program, { emptyFolder, refresh: true })).resolves.not.toBe(list)
  const choices = { model: 'gpt-6-astra', effort: 'high', serviceTier: 'fast' }
  await expect(models.choicesFor(program, saved, emptyFolder)).resolves.toEqual(choices)
})

test('Claude Code lists what the installed version runs', async () => {
  const { path } = installAgent('claude-code', '')
  const models = newModels()
  const program = { provider: 'claude-code', chosenPath: path } as const
  const list = await models.list(program, { emptyFolder })
  expect(list).toMatchObject({
    origin: { kind: 'ketrel-list', cliVersion: '2.1.290' },
    updateRequired: [{ slug: 'claude-haiku-5-5', minVersion: '2.1.293', badge: 'new' }],
  })
  expect(ids(list.models)).not.toContain('claude-haiku-5-5')
  const saved = { model: 'SONNET ', effort: 'max', speed: '' }
  const choices = { model: 'claude-sonnet-5-5', effort: 'max' }
  await expect(models.choicesFor(program, saved, emptyFolder)).resolves.toEqual(choices)

  const older = claudeCodeModels(manifest, '2.1.200')
  expect(ids(older.models)).not.toContain('claude-opus-5') // needs 2.1.219, but is a legacy model
  expect(older.updateRequired?.map(({ slug }) => slug)).not.toContain('claude-opus-5')
})

test('a list that fails says what to do, and is asked for again', async () => {
  const models = newModels()
  const ask = async (provider: AiCliProvider, script: string) => {
    const chosenPath = installScript(provider, script).path
    const program = { provider, chosenPath }
    const first = await models.list(program, { emptyFolder })
    expect(await models.list(program, { emptyFolder })).not.toBe(first)
    return first
  }
  const none = { models: [], source: 'none', fetchedAt: 0 }
  const error = (words: string) => ({ error: expect.stringContaining(words) })
  const refusing = `while read -r line; do echo '{"id":1,"result":{}}'; echo '{"id":2,"error":{}}'; done`
  expect(await ask('codex', 'exit 3')).toMatchObject({ ...none, ...error('code 3. Run `codex`') })
  expect(await ask('codex', refusing)).toMatchObject({ ...none, ...error('Type a model name') })
  const unread = await ask('claude-code', 'echo hello')
  expect(unread).toMatchObject(error('Could not read the Claude Code version'))
  expect(unread.models).toHaveLength(13)
  const missing = { provider: 'codex', chosenPath: join(emptyFolder, 'codex') } as const
  await expect(models.list(missing, { emptyFolder })).resolves.toMatchObject({
    ...none,
    ...error('Add it in Settings'),
  })
})

test('what Codex tells of its models is read as far as it makes sense', () => {
  const efforts = ['low', 'ultra', 'low', 7].map((reasoningEffort) => ({ reasoningEffort }))
  const first = {
    data: [
      { id: 'gpt-5.6-terra', isDefault: true, additionalSpeedTiers: ['fast', ''] },
      {
        model: 'gpt-5.6-sol',
        serviceTiers: [{ id: 'ultrafast' }],
        defaultServiceTier: 'ultrafast',
      },
      { model: 'gpt-secret', hidden: true },
      ...[null, 'gpt', { displayName: 'nameless' }],
    ],
  }
  const second = {
    data: [
      { model: 'gpt-5.6-sol', displayName: 'Again' },
      { model: 'openai.gpt-5.5', supportedReasoningEfforts: efforts },
    ],
  }
  const models = codexModels([first, second, { data: 'rubbish' }], manifest)
  expect(models).toMatchObject([
    { id: 'gpt-5.6-terra', name: 'GPT-5.6 Terra' },
    { id: 'gpt-5.6-sol', isDefault: true },
    { id: 'openai.gpt-5.5', name: 'openai.gpt-5.5', isLegacy: true },
  ])
  expect(models[0]).not.toHaveProperty('isDefault')
  expect(optionsOf(models[0], 'serviceTier')).toEqual(['Standard*', 'Fast'])
  expect(optionsOf(models[1], 'serviceTier')).toEqual(['Standard*', 'ultrafast'])
  expect(optionsOf(models[2], 'effort')).toEqual(['Low'])
  const [unknown] = codexModels([{ data: [{ model: 'gpt-7-nova' }] }], manifest)
  expect(unknown).toMatchObject({ name: 'GPT-7-Nova' })
})

const facts = { version: '2.1.283', takesEffort: true }
test.each([
  [
    { model: '', effort: 'medium' },
    { model: 'claude-fable-5-1', effort: 'medium' },
  ],
  [
    { model: 'haiku', effort: 'xhigh' },
    { model: 'haiku', effort: 'xhigh' },
  ], // needs a newer version
  [
    { model: 'opus-4.7', effort: 'xhigh' },
    { model: 'claude-opus-4-7', effort: 'max' },
  ],
  [{ model: 'sonnet-4.6', effort: 'xhigh' }, { model: 'claude-sonnet-4-6' }],
  [{ model: 'haiku-4.5', effort: 'low' }, { model: 'claude-haiku-4-5' }],
  [
    { model: ' my-own ', effort: 'max' },
    { model: 'my-own', effort: 'max' },
  ],
  [{ model: 'my-own', effort: 'ultra' }, { model: 'my-own' }],
])('Claude Code is told of %o what it understands', (saved, told) => {
  expect(claudeCodeChoices(manifest, facts, saved)).toEqual({ effort: undefined, ...told })
  const older = { version: undefined, takesEffort: false }
  expect(claudeCodeChoices(manifest, older, saved).effort).toBeUndefined()
})

test('Codex is told only what its model offers, and the default that Ketrel shows', () => {
  const efforts = ['low', 'medium'].map((reasoningEffort) => ({ reasoningEffort }))
  const listed = [
    { model: 'gpt-6-astra', supportedReasoningEfforts: efforts, defaultReasoningEffort: 'low' },
    { model: 'gpt-5.5', supportedReasoningEfforts: efforts, additionalSpeedTiers: ['fast'] },
  ]
  const models = codexModels([{ data: listed }], manifest)
  const told = (model: string, effort = '', speed = '') => {
    const choices = codexChoices(models, { model, effort, speed })
    return [choices.effort, choices.serviceTier]
  }
  expect(told('gpt-5.5', 'low', 'fast')).toEqual(['low', 'fast'])
  expect(told('gpt-5.5', 'high', 'default')).toEqual([undefined, undefined])
  expect(told('not listed', 'low', 'fast')).toEqual([undefined, undefined])
  expect(told('', 'high', 'fast')).toEqual(['medium', undefined])

  const unlisted = codexChoices(undefined, { model: ' x ', effort: 'Any thing', speed: 'fast' })
  expect(unlisted).toEqual({ model: 'x', effort: undefined, serviceTier: 'fast' })
})
