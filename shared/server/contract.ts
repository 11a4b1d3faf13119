// Every call to the server. Each subject has a file of its own that says what is asked and what is answered; here they
// become what the page, the core and the development server are typed with, so that none of them can name an address
// that the others do not know.

import type { AccountCalls } from './accounts'
import type { AgentCalls } from './agent'
import type { AiChoiceCalls } from './aiChoices'
import type { ChatCalls } from './chat'
import type { CollectionCalls } from './collection'
import type { CreditCalls } from './credits'
import type { FinderCalls } from './finder'
import type { LocalAiCalls } from './localAi'
import type { MemberEffectCalls } from './memberEffects'
import type { ProjectCalls } from './projects'
import type { ReleaseCalls } from './releases'
import type { ReportCalls } from './reports'
import type { StyleLibraryCalls } from './styleLibrary'
import type { WorkCalls } from './work'

/**
 * By address: the `query` and `body` that are asked with, and the `answer`, each where there is one, or just `object`.
 * 'file' stands for bytes as they are; all else is JSON.
 */
type Contract = AccountCalls &
  AgentCalls &
  AiChoiceCalls &
  ChatCalls &
  CollectionCalls &
  CreditCalls &
  FinderCalls &
  LocalAiCalls &
  MemberEffectCalls &
  ProjectCalls &
  ReleaseCalls &
  ReportCalls &
  StyleLibraryCalls &
  WorkCalls

/** "GET /api/projects/:id" */
export type Address = keyof Contract
export type Method = Address extends `${infer Name} ${string}` ? Name : never
/** "/api/projects/:id" */
export type Pattern = Address extends `${string} ${infer Path}` ? Path : never

declare const filledFrom: unique symbol
/** A path with everything in its place. Only `pathTo` makes it. */
export type Filled<From extends Pattern> = string & { readonly [filledFrom]: From }

export type PathOf<
  At extends Address,
  Name extends Method,
> = At extends `${Name} ${infer Path extends Pattern}`
  ? Filled<Path> | (Path extends `${string}:${string}` ? never : Path)
  : never
/** What can be asked with the method, for JSON. */
export type PathFor<Name extends Method> = PathOf<Exclude<Address, FileTaking | FileSending>, Name>
export type AddressOf<Name extends Method, Path> = Extract<
  `${Name} ${Path extends Filled<infer From> ? From : Path & string}`,
  Address
>

export type QueryOf<At extends Address> = Contract[At] extends { query: infer Query } ? Query : unknown
export type BodyOf<At extends Address> = Contract[At] extends { body: infer Body } ? Body : undefined
export type AnswerOf<At extends Address> = Contract[At] extends { answer: infer Answer } ? Answer : undefined

/** The addresses that take or send a file. */
export type FileTaking = { [At in Address]: BodyOf<At> extends 'file' ? At : never }[Address]
export type FileSending = { [At in Address]: AnswerOf<At> extends 'file' ? At : never }[Address]

/** What follows the path in a call. */
export type Question<At extends Address> = BodyOf<At> extends undefined ? [] : [body: BodyOf<At>]
/** JSON as it came: the names are known, and each value is still to be checked. */
export type Unchecked<Json> = { [Name in KeysOf<Json>]?: unknown }
type KeysOf<Json> = Json extends unknown ? keyof Json : never
