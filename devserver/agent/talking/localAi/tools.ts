// What an AI is told about the tools that the member's computer carries out.

import type { AgentTool } from '../../../../shared/agentTools'
import type { ToolFacts } from './relay'

/**
 * These four make pieces of JSON Schema, the form in which a tool's input is described. The
 * description is what the AI goes by for units, defaults and meaning; the type alone says none of
 * that.
 */
const text = (description: string) => ({ type: 'string', description })
const number = (description: string) => ({ type: 'number', description })
const flag = (description: string) => ({ type: 'boolean', description })
/**
 * The schema sets no length. A limit such as the 16 frames of `frame` stands only in that tool's
 * description.
 */
const times = (description: string) => ({ type: 'array', items: { type: 'number' }, description })

/**
 * One object serves all file tools, and both ends of `copy` and `move`, so its words must fit a
 * source as well as a target. `list_files` has a text of its own because an empty path means the
 * whole workspace there.
 */
const path = text('A path below the workspace, with "/", such as "Effects/Title/template.json".')
/**
 * The `folder` that `new_effect` answers is what the other effect tools take here.
 */
const effect = text('The folder of an effect, such as "Effects/Title".')
/**
 * Required wherever frames of the video are read, but optional for `render`, which without it has
 * no original to show beside the effect.
 */
const project = text('The folder of a project, such as "Plumcast/Holiday".')
/**
 * Counted in pixels of the video, as is the box from help.bbox in `measure`, so such a box can
 * serve as the next region. help.px counts from the corner of the region instead: with a region at
 * x 100, place 5 is column 105 of the video.
 */
const region = {
  type: 'object',
  description: 'A part of the picture in pixels of the video. Without it: the whole picture.',
  properties: { x: { type: 'number' }, y: { type: 'number' }, w: { type: 'number' }, h: { type: 'number' } },
}
/**
 * Bare properties without a schema around them, so that `sheet` and `measure` can spread them
 * among their own. `every` is not among them because its default differs: half a second for
 * `sheet`, each frame for `measure`. From 2 to 5 seconds, a sheet therefore takes about six steps.
 */
const stretch = {
  start: number('Where it begins, in seconds of the video; 0 when left out.'),
  end: number('Where it ends, in seconds.'),
}

/**
 * The name is left out because the key in TOOLS gives it; toolsFor puts it back.
 */
type Told = Omit<ToolFacts, 'name'>
/**
 * What is not listed in `required` counts as optional, so its description should say what happens
 * without it. The names are plain strings that the compiler does not compare with `properties`: a
 * renamed property has to be renamed in the list too.
 */
const tool = (description: string, properties: object, required: string[]): Told => ({
  description,
  input_schema: { type: 'object', properties, required },
})

/**
 * The Record type makes the compiler ask for an entry for each AgentTool and refuse any other key,
 * so a tool is added in the shared type and here together. The descriptions are promises about
 * code that lies elsewhere: defaults such as 600 seconds for a command, limits, and the form of
 * answers must change along with what carries them out. Some texts lean on each other: `fit`
 * expects an effect that already looks right, and the `drawn` box of `render` is what the make
 * instructions compare with `measure`.
 */
const TOOLS: Record<AgentTool, Told> = {
  list_files: tool(
    'Lists a folder: a path on each line, folders with "/" behind, files with their size in bytes.',
    { path: text('The folder. Empty: the whole workspace.'), recursive: flag('Also what lies deeper.') },
    [],
  ),
  read_file: tool(
    'Reads a text file, or shows a picture (PNG, JPEG, WebP).',
    { path, offset: number('The first line, from 1.'), limit: number('How many lines.') },
    ['path'],
  ),
  write_file: tool(
    'Writes a whole text file and makes its folders.',
    { path, content: text('All of its text.') },
    ['path', 'content'],
  ),
  edit_file: tool(
    'Replaces a text in a file. It must stand there exactly once, unless `all` is true.',
    {
      path,
      old: text('The text as it stands in the file.'),
      new: text('What takes its place.'),
      all: flag('Replace every place.'),
    },
    ['path', 'old', 'new'],
  ),
  put_file: tool(
    'Writes a file of bytes, such as a picture.',
    { path, base64: text('The bytes in base64.') },
    ['path', 'base64'],
  ),
  copy: tool(
    'Copies a file or folder. A copied effect gets an identity of its own.',
    { from: path, to: path },
    ['from', 'to'],
  ),
  move: tool('Moves or renames a file or folder.', { from: path, to: path }, ['from', 'to']),
  trash: tool("Moves a file or folder to the computer's Trash.", { path }, ['path']),
  new_effect: tool(
    'Begins an effect in the library and answers its `folder` and `id`.',
    {
      name: text('Its name.'),
      canvas: {
        type: 'object',
        description: 'The size it is drawn for: that of the video it comes from.',
        properties: { width: { type: 'number' }, height: { type: 'number' }, fps: { type: 'number' } },
        required: ['width', 'height', 'fps'],
      },
    },
    ['name', 'canvas'],
  ),
  study: tool(
    "Measures an effect in its video frame by frame: when and where it is, how it moves, its colours and, where the computer can read text, its words and fonts. Answers a report, pictures and the texts of the effect's main files. In an effect without parts it also writes a first draft: values into template.json, a cue into content.json, and helpers for drawing into src/kit.tsx. Takes up to a minute.",
    {
      effect,
      project,
      title: text('What the effect is called.'),
      spans: {
        type: 'array',
        description: 'Where in the video it can be seen, in seconds.',
        items: {
          type: 'object',
          properties: { from: { type: 'number' }, to: { type: 'number' } },
          required: ['from', 'to'],
        },
      },
      names: { type: 'string', enum: ['en', 'zh'], description: 'The language in which values are named.' },
    },
    ['effect', 'project'],
  ),
  fit: tool(
    'Compares a cue of an effect with its video frame by frame, corrects numbers in template.json where that brings both together, and builds. Answers what was changed and what is still different (in Chinese), with pictures. Takes up to two minutes: use it once the effect looks right at first sight.',
    {
      effect,
      project,
      cue: text('The id of the cue in content.json.'),
      frames: {
        type: 'array',
        items: { type: 'integer' },
        description:
          'Frames to compare, by their number in the video and inside of the cue. Without them they are chosen.',
      },
    },
    ['effect', 'project', 'cue'],
  ),
  sheet: tool(
    'Many small frames of a stretch of the video in one picture, each with its time.',
    {
      project,
      ...stretch,
      every: number('Seconds between two frames; 0.5 when left out.'),
      columns: number('Frames in a row.'),
    },
    ['project'],
  ),
  frame: tool(
    'Frames of the video, 16 at most, whole or a part of them, in full size.',
    { project, times: times('Seconds.'), region, scale: number('0.1 to 8; larger shows single pixels.') },
    ['project', 'times'],
  ),
  measure: tool(
    'Runs your JavaScript over the pixels of frames and answers what it returns. The code is the body of an async function with `frames` and `help`. A frame is {t, x0, y0, width, height, data}: its second, the place of its region in the video, and RGBA bytes. help.px(frame, x, y) gives the pixel at a place of the region, help.near(a, b, tolerance) compares two, help.bbox(frame, (r, g, b, a) => boolean) gives the box {x, y, w, h, count} of fitting pixels in the pixels of the video or null, help.hex(pixel) gives "#RRGGBB".',
    {
      project,
      code: text('Ends with `return`.'),
      times: times('Seconds. Or give start and end.'),
      ...stretch,
      every: number('Seconds between two frames; each frame when left out.'),
      region,
    },
    ['project', 'code'],
  ),
  build: tool(
    'Builds an effect after a change. Answers ok, or errors with file, line and message.',
    { effect },
    ['effect'],
  ),
  render: tool(
    "Draws an effect at the given seconds of its content.json. With `project` each row shows the original, the effect half transparent over it, and the effect alone; `drawn` is the box of what it draws, in its own pixels. Builds first when that's needed.",
    {
      effect,
      project,
      times: times('Seconds. Without them: the middle of the first cue of each type.'),
      cues: { type: 'array', items: { type: 'string' }, description: 'Only these cues, by id.' },
    },
    ['effect'],
  ),
  export: tool(
    'Writes a cue of an effect as a transparent picture or video, and answers its path.',
    {
      effect,
      format: { type: 'string', enum: ['png', 'video'] },
      cue: text('Its id. Without it: the first.'),
    },
    ['effect', 'format'],
  ),
  run_command: tool(
    "Runs a command of the computer's shell. The member may have to allow it first. Answers the exit code and the output.",
    {
      command: text('The command.'),
      cwd: text('The folder below the workspace to run it in.'),
      timeout: number('Seconds until it is ended; 600 when left out.'),
    },
    ['command'],
  ),
}

/**
 * Tools come in the order in which they are written above. Without runCommands, also when it is
 * undefined as in toolsFor({}), `run_command` is missing from the list and the AI does not hear of
 * it. Each call makes new outer objects, but their input_schema is the one in TOOLS, so a caller
 * that wants to change a schema must copy it first.
 */
export const toolsFor = ({ runCommands }: { runCommands?: boolean }): ToolFacts[] =>
  Object.entries(TOOLS)
    .map(([name, told]) => ({ name, ...told }))
    .filter(({ name }) => runCommands || name !== 'run_command')
