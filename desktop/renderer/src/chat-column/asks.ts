// Which waiting command belongs to which row of the process. What the member allows is exactly what runs: a command is
// asked for under the row that tells of this very command, or in a row of its own.
import { firstLine, type TurnRow } from '../../../../kits/chat-view/turnRows'
import type { CommandAsk } from '../../../bridge/agent'

const shownAs = (command: string) => {
  const text = command.trim()
  return text.includes('\n') ? text : firstLine(text)
}

export function pairAsks(rows: readonly TurnRow[], asks: readonly CommandAsk[]) {
  const ofRow = new Map<string, CommandAsk>()
  const alone: CommandAsk[] = []
  for (const ask of asks) {
    const row = rows.find(
      ({ id, step, body, summary }) =>
        step?.tool === 'run_command' &&
        step.status === 'running' &&
        !ofRow.has(id) &&
        (body ?? summary) === shownAs(ask.command),
    )
    if (row) ofRow.set(row.id, ask)
    else alone.push(ask)
  }
  return { ofRow, alone }
}
