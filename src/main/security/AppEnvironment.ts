import fs from 'node:fs'
import path from 'node:path'
import { parseEnv } from 'node:util'
import { app } from '#platform/app.ts'
import { isDevOnlyEnv } from './guards/DebugSurfacePolicy.ts'

/** The registrations of the app with outside services. */
const APP_ENV_KEYS = [
  'MICROSOFT_OAUTH_CLIENT_ID',
  'GOOGLE_OAUTH_CLIENT_ID',
  'GOOGLE_OAUTH_CLIENT_SECRET',
  'ASANA_CLIENT_ID',
  'ASANA_CLIENT_SECRET',
  'TRELLO_API_KEY',
  'TODOIST_CLIENT_ID',
  'TODOIST_CLIENT_SECRET',
  'JIRA_CLIENT_ID',
  'JIRA_CLIENT_SECRET',
  'NOTION_CLIENT_ID',
  'NOTION_CLIENT_SECRET',
  'ZOOM_OAUTH_CLIENT_ID',
  'ZOOM_OAUTH_CLIENT_SECRET',
  'ZOOM_OAUTH_REDIRECT_URI',
] as const

type AppEnvKey = (typeof APP_ENV_KEYS)[number]

let values = new Map<string, string>()

/** It ships with the app; a package may come without one. */
export function environmentFile(): string {
  return path.join(app.appPath, app.isPackaged ? '.env.production' : '.env')
}

/**
 * Takes the known names out of the file and returns the names of all others. The
 * values stay in this module: the process environment would hand them to every
 * program that the app starts.
 */
export function loadAppEnvironment(file: string, isPackaged: boolean): { skippedKeys: string[] } {
  const loaded = new Map<string, string>()
  const skippedKeys: string[] = []
  for (const [name, value] of Object.entries(readPairs(file))) {
    if ((APP_ENV_KEYS as readonly string[]).includes(name)) loaded.set(name, value ?? '')
    else if (!isPackaged && isDevOnlyEnv(name)) process.env[name] ??= value
    else skippedKeys.push(name)
  }
  values = loaded
  return { skippedKeys }
}

/** The empty text when neither the process environment nor the file has it. */
export function appEnv(key: AppEnvKey): string {
  return process.env[key] ?? values.get(key) ?? ''
}

/** For a program of the user's: without the registrations that the app itself may have been started with. */
export function environmentWithoutSecrets(): NodeJS.ProcessEnv {
  const environment = { ...process.env }
  for (const key of APP_ENV_KEYS) delete environment[key]
  return environment
}

function readPairs(file: string): NodeJS.Dict<string> {
  try {
    return parseEnv(fs.readFileSync(file, 'utf8'))
  } catch {
    return {}
  }
}
