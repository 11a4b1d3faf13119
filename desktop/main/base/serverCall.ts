import type {
  Address,
  AddressOf,
  AnswerOf,
  FileSending,
  FileTaking,
  Method,
  PathFor,
  PathOf,
  Question,
  Unchecked,
} from '../../../shared/server/contract'
import type { ServerAnswer } from '../../bridge/account'

/** Whatever is asked, as it goes out. */
export type SendRequest = (method: string, path: string, body?: unknown) => Promise<ServerAnswer>

// How every subject reaches the server: start.ts hands them these, none builds requests of its own.
export type CallServer = <Name extends Method, Path extends PathFor<Name>>(
  method: Name,
  path: Path,
  ...question: Question<AddressOf<Name, Path>>
) => Promise<Told<AddressOf<Name, Path>>>

/** What was asked for, or why not. */
type Told<At extends Address> = ServerAnswer<Unchecked<AnswerOf<At> | { code: string; error: string }>>

export type UploadServer = <Path extends PathOf<FileTaking, 'PUT'>>(
  path: Path,
  bytes: Uint8Array,
  contentType: string,
  headers?: Record<string, string>,
  signal?: AbortSignal,
) => Promise<Told<AddressOf<'PUT', Path>>>

// The raw answer of a GET, or null when the network failed. The status is not looked at.
export type ServerFile = (path: PathOf<FileSending, 'GET'>, signal?: AbortSignal) => Promise<Response | null>
