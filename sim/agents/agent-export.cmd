@node "%~dp0agent-export.ts" %*
