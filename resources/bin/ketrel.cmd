@echo off
rem The command-line companion for the Ketrel application. It hands what it is asked to the running Ketrel, or
rem starts one.
setlocal DisableDelayedExpansion
set "home=%~dp0..\.."
set "node=%home%\node.exe"
if not exist "%node%" set "node=node"
if defined KETREL_NODE set "node=%KETREL_NODE%"
set "main=%home%\dist\main.js"

if "%~1"=="" goto start
if /i "%~1"=="open" goto open
if /i "%~1"=="import" goto import
if /i "%~1"=="mcp" goto mcp
goto usage

:start
start "" /b "%node%" "%main%"
exit /b

:open
rem The command line as it was typed: as arguments, an address would end at its first "=" or ",".
set typed=%*
set "typed=%typed:"=%"
set "address=%typed:~4%"
:trim
if not defined address goto usage
if "%address:~0,1%"==" " set "address=%address:~1%"& goto trim
start "" /b "%node%" "%main%" "--ketrel-open=%address%"
exit /b

:import
set "file="
set "into="
set "table="
shift
:option
if "%~1"=="" goto imported
if /i "%~1"=="--into" goto into
if /i "%~1"=="--table" goto table
if defined file goto usage
set "file=%~1"
shift
goto option
:into
set "into=%~2"
shift
shift
goto option
:table
set "table=%~2"
shift
shift
goto option
:imported
if not defined file goto usage
if not defined into goto usage
if not defined table goto usage
start "" /b "%node%" "%main%" "--ketrel-import=%file%" "--ketrel-into=%into%" "--ketrel-table=%table%"
exit /b

:mcp
"%node%" "%main%" --ketrel-mcp-bridge
exit /b

:usage
echo Usage:
echo   ketrel                                     start Ketrel
echo   ketrel open "<url | file | folder>" propose a connection, or open a team workspace
echo   ketrel import "<file>" --into "<url>" --table "<name>"
echo                                              in PowerShell: ketrel open '"<url>"'
echo   ketrel mcp                                 let an AI client reach the running Ketrel
exit /b 2
