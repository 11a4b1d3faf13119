import type { JsonRecord } from '../../../shared/narrow'
import type { ServerAnswer } from '../../bridge/account'

// How every subject reaches the server: start.ts hands them these, none builds requests of its own.
export type CallServer = (
  method: string,
  path: string,
  body?: unknown,
  headers?: Record<string, string>,
) => Promise<ServerAnswer<JsonRecord>>

export type UploadServer = (
  path: string,
  bytes: Uint8Array,
  contentType: string,
  headers?: Record<string, string>,
  signal?: AbortSignal,
) => Promise<ServerAnswer<JsonRecord>>

// The raw answer of a GET, or null when the network failed. The status is not looked at.
export type ServerFile = (path: string, signal?: AbortSignal) => Promise<Response | null>
