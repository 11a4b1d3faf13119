/**
 * What an AI agent can have this computer do. The compiler leads a new one to its work in the core, to what the agent
 * is told about it, and to the words of its row in the chat.
 */
export type AgentTool =
  | 'list_files'
  | 'read_file'
  | 'write_file'
  | 'edit_file'
  | 'put_file'
  | 'copy'
  | 'move'
  | 'trash'
  | 'new_effect'
  | 'study'
  | 'fit'
  | 'sheet'
  | 'frame'
  | 'measure'
  | 'build'
  | 'render'
  | 'export'
  | 'run_command'
