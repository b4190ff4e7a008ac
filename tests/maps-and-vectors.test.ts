// What a result offers when it holds shapes or vectors.

import { afterAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { createPostgresDatabase, runOnPostgres, servers } from './support/servers'

let app: RunningApplication
afterAll(() => app?.quit())

test('the shapes of a PostGIS query are drawn', async () => {
  const database = await createPostgresDatabase('postgres15')
  await runOnPostgres('postgres15', database, 'CREATE EXTENSION postgis')
  app = await startApplication()
  const { page } = app
  const { host, port, password } = servers.postgres15
  await page.getByLabel('Host').fill(host)
  await page.getByLabel('Port').fill(String(port))
  await page.getByLabel('Database').fill(database)
  await page.locator('#conn-password').fill(password)
  await page.getByRole('button', { name: 'Connect', exact: true }).click()
  await page.locator('.monaco-editor .view-lines').waitFor()
  await page.locator('.monaco-editor').first().click()
  await page.keyboard.insertText(`WITH shapes (geom) AS (VALUES
    (ST_GeomFromText('POLYGON ((0 0, 10 0, 10 8, 0 8, 0 0), (3 3, 5 3, 5 5, 3 5, 3 3))', 4326)),
    ('LINESTRING (-3 -2, 4 9)'), ('POINT Z (14 6 1)'), ('GEOMETRYCOLLECTION EMPTY'))
    SELECT geom, ST_AsGeoJSON(geom) AS drawn FROM shapes`)
  await page.keyboard.press('Control+Enter')
  await page.getByText('4 rows').first().waitFor()

  await page.getByRole('button', { name: 'More', exact: true }).last().click()
  await page.getByText('Map preview (PostGIS)').click()
  const map = page.getByRole('dialog', { name: 'Map preview' })
  await map.getByText('3 features · bbox [-3.00, -2.00] → [14.00, 9.00]').waitFor()
  const inked = await map
    .getByRole('img', { name: 'Map' })
    .evaluate((canvas: HTMLCanvasElement) => {
      const { data } = canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height)
      return data.some((value) => value > 0)
    })
  expect(inked).toBe(true)

  await map.getByRole('combobox', { name: 'Geometry column' }).click()
  await page.getByRole('option', { name: 'geom (geometry)' }).click()
  await map.getByText('Select ST_AsGeoJSON(your_column) instead').waitFor()
})
