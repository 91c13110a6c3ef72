@node "%~dp0quarn.ts" %*
