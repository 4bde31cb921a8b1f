; Installs the program for one user, without asking for rights. The tool that calls this names what to install; see installer.ts.
;
;   SETUP.exe /S --updated /D=C:\Any folder     the last argument, without quotes: silently, over an older version
;
; Everything is unpacked beside the old version, into .new, and takes its place at the very end, so that whatever goes wrong before
; (a full disk, a program that still runs) leaves the old one whole. The executable is replaced last and in one step. Until then the
; old one finds its code in .old (see boot.cjs): at every moment, also after a power cut, one whole version starts. Exit code 0 means
; that it is the new one.
Unicode true
Target amd64-unicode
ManifestDPIAware true
RequestExecutionLevel user
; Every file is compressed by itself and carries no date: then an update has to fetch only what has changed.
SetCompressor ${COMPRESSOR}
SetDateSave off
SetOverwrite on
AllowSkipFiles off

!include MUI2.nsh
!include FileFunc.nsh

!define UNINSTALL_KEY "Software\Microsoft\Windows\CurrentVersion\Uninstall\${NAME}"
!define OWN_KEY "Software\${NAME}"
!define COMING "$INSTDIR\.new"
!define LEAVING "$INSTDIR\.old"

Name "${NAME}"
OutFile "${OUTPUT}"
InstallDir "$LOCALAPPDATA\Programs\${NAME}"
InstallDirRegKey HKCU "${OWN_KEY}" "Folder"
BrandingText " "
VIProductVersion "${VERSION}.0"
VIAddVersionKey /LANG=2052 "ProductName" "${NAME}"
VIAddVersionKey /LANG=2052 "FileDescription" "${NAME}"
VIAddVersionKey /LANG=2052 "ProductVersion" "${VERSION}"
VIAddVersionKey /LANG=2052 "FileVersion" "${VERSION}"
VIAddVersionKey /LANG=2052 "LegalCopyright" ""

!define MUI_ICON "${ICON}"
!define MUI_UNICON "${ICON}"
!define MUI_ABORTWARNING
!define MUI_WELCOMEFINISHPAGE_BITMAP "${SIDE}"
ShowInstDetails nevershow
ShowUninstDetails nevershow
!define MUI_FINISHPAGE_RUN "$INSTDIR\${NAME}.exe"
!define MUI_PAGE_CUSTOMFUNCTION_LEAVE leaveFolder
!insertmacro MUI_PAGE_DIRECTORY
!insertmacro MUI_PAGE_INSTFILES
!insertmacro MUI_PAGE_FINISH
!insertmacro MUI_UNPAGE_CONFIRM
!insertmacro MUI_UNPAGE_INSTFILES
!insertmacro MUI_LANGUAGE "SimpChinese"

; Virus scanners hold new files for a moment, and Windows those of a program that has just ended. Tries for ten seconds; the error
; flag tells whether it was in vain.
!macro TrySoon COMMAND
  ${For} $R5 1 40
    ClearErrors
    ${COMMAND}
    ${IfNot} ${Errors}
      ${ExitFor}
    ${EndIf}
    Sleep 250
    SetErrors
  ${Next}
!macroend

!macro Must COMMAND
  !insertmacro TrySoon `${COMMAND}`
  ${If} ${Errors}
    Abort "程序文件正在使用，请关闭相关程序后重试"
  ${EndIf}
!macroend

; Windows lets nobody write to a program that runs. Silently there is nobody to close it.
!macro RefuseWhileRunning
  ${DoWhile} ${FileExists} "$INSTDIR\${NAME}.exe"
    ${If} ${Silent}
      !insertmacro TrySoon `FileOpen $0 "$INSTDIR\${NAME}.exe" a`
    ${Else}
      ClearErrors
      FileOpen $0 "$INSTDIR\${NAME}.exe" a
    ${EndIf}
    ${IfNot} ${Errors}
      FileClose $0
      ${ExitDo}
    ${EndIf}
    MessageBox MB_RETRYCANCEL|MB_ICONEXCLAMATION "${NAME} 正在运行。请先保存作品并退出软件，然后重试。" /SD IDCANCEL IDRETRY +3
    SetErrorLevel 3
    Quit
  ${Loop}
!macroend

!macro Replace FILE
  System::Call 'kernel32::MoveFileExW(w "${COMING}\${FILE}", w "$INSTDIR\${FILE}", i 9) i .r0'
  ${If} $0 = 0
    SetErrors
  ${EndIf}
!macroend

Function .onInit
  SetShellVarContext current
FunctionEnd

; Among other things the program gets a folder of its own.
Function leaveFolder
  ${DirState} "$INSTDIR" $0
  ${If} $0 = 1
  ${AndIfNot} ${FileExists} "$INSTDIR\${NAME}.exe"
    StrCpy $INSTDIR "$INSTDIR\${NAME}"
  ${EndIf}
FunctionEnd

; The executable comes in pieces, because a new version changes only a few places of it. Adds the piece to what is there.
Function addPiece
  System::Call 'kernel32::CreateFileW(w "${COMING}\piece", i 0x80000000, i 1, p 0, i 3, i 0, p 0) p .r1'
  System::Call 'kernel32::ReadFile(p r1, p r8, i ${PIECE}, *i .r2, p 0) i .r3'
  System::Call 'kernel32::CloseHandle(p r1)'
  System::Call 'kernel32::WriteFile(p r9, p r8, i r2, *i .r4, p 0) i .r5'
  ${If} $3 = 0
  ${OrIf} $5 = 0
  ${OrIf} $2 <> $4
    System::Call 'kernel32::CloseHandle(p r9)'
    Abort "磁盘空间不足或无法写入"
  ${EndIf}
FunctionEnd

!macro Flush
  System::Call 'kernel32::CreateFileW(w R9, i 0x40000000, i 7, p 0, i 3, i 0, p 0) p .R0'
  System::Call 'kernel32::FlushFileBuffers(p R0) i .R1'
  System::Call 'kernel32::CloseHandle(p R0)'
  ${If} $R1 = 0
    SetErrors
  ${EndIf}
!macroend

; For ${Locate}, which gives the path in $R9.
Function flushFile
  !insertmacro TrySoon `!insertmacro Flush`
  ${If} $R1 = 0
    Push "StopLocate"
  ${Else}
    Push ""
  ${EndIf}
FunctionEnd

; An installation that ended before the new executable had its place: the old version gets its folder back. Where that fails, which the
; error flag tells, .new and .old have to stay: the old executable goes by them.
Function restoreOld
  ${If} ${FileExists} "${LEAVING}\resources\*.*"
    ${If} ${FileExists} "${COMING}\${NAME}.exe"
    ${AndIf} ${FileExists} "$INSTDIR\resources\*.*"
      Rename "$INSTDIR\resources" "${COMING}\resources"
    ${EndIf}
    ${IfNot} ${FileExists} "$INSTDIR\resources\*.*"
      Rename "${LEAVING}\resources" "$INSTDIR\resources"
    ${EndIf}
  ${EndIf}
FunctionEnd

Function .onInstFailed
  SetOutPath "$TEMP"
  !insertmacro TrySoon `Call restoreOld`
  ${IfNot} ${Errors}
    RMDir /r "${COMING}"
    RMDir "${LEAVING}"
  ${EndIf}
FunctionEnd

Section
  ${If} ${FileExists} "$INSTDIR\resources\*.*"
  ${AndIfNot} ${FileExists} "$INSTDIR\resources\app\install-update.cjs"
    Abort "所选文件夹中有其他软件的文件，请选择其他文件夹"
  ${EndIf}
  !insertmacro RefuseWhileRunning
  !insertmacro Must `Call restoreOld`
  !insertmacro Must `RMDir /r "${COMING}"`
  !insertmacro Must `RMDir /r "${LEAVING}"`

  DetailPrint "正在复制文件 …"
  SetDetailsPrint none
  SetOutPath "${COMING}"
  File /r "${PROGRAM}\*"
  System::Alloc ${PIECE}
  Pop $8
  System::Call 'kernel32::CreateFileW(w "${COMING}\${NAME}.exe", i 0x40000000, i 0, p 0, i 2, i 0x80, p 0) p .r9'
  !include "${PIECES}"
  System::Call 'kernel32::CloseHandle(p r9)'
  System::Free $8
  Delete "${COMING}\piece"
  WriteUninstaller "${COMING}\Uninstall.exe"
  SetOutPath "$TEMP"
  SetDetailsPrint both
  ; After a power cut a file that nobody flushed has its new name, but it is empty.
  ${Locate} "${COMING}" "/L=F" "flushFile"
  ${If} $R1 = 0
    Abort "磁盘空间不足或无法写入"
  ${EndIf}

  CreateDirectory "${LEAVING}"
  ${If} ${FileExists} "$INSTDIR\resources\*.*"
    !insertmacro Must `Rename "$INSTDIR\resources" "${LEAVING}\resources"`
  ${EndIf}
  !insertmacro Must `Rename "${COMING}\resources" "$INSTDIR\resources"`
  !insertmacro Must `!insertmacro Replace "${NAME}.exe"`
  !insertmacro Replace "Uninstall.exe"
  !insertmacro Replace "${NOTICES}"
  SetDetailsPrint none
  RMDir /r "${COMING}"
  RMDir /r "${LEAVING}"

  ; An update leaves alone what the user has made of the links.
  ${GetParameters} $0
  ClearErrors
  ${GetOptions} $0 "--updated" $1
  ${If} ${Errors}
    CreateShortCut "$SMPROGRAMS\${NAME}.lnk" "$INSTDIR\${NAME}.exe"
    CreateShortCut "$DESKTOP\${NAME}.lnk" "$INSTDIR\${NAME}.exe"
  ${EndIf}
  WriteRegStr HKCU "${OWN_KEY}" "Folder" "$INSTDIR"
  WriteRegStr HKCU "${UNINSTALL_KEY}" "DisplayName" "${NAME}"
  WriteRegStr HKCU "${UNINSTALL_KEY}" "DisplayVersion" "${VERSION}"
  WriteRegStr HKCU "${UNINSTALL_KEY}" "DisplayIcon" "$INSTDIR\${NAME}.exe"
  WriteRegStr HKCU "${UNINSTALL_KEY}" "InstallLocation" "$INSTDIR"
  WriteRegStr HKCU "${UNINSTALL_KEY}" "UninstallString" '"$INSTDIR\Uninstall.exe"'
  WriteRegStr HKCU "${UNINSTALL_KEY}" "QuietUninstallString" '"$INSTDIR\Uninstall.exe" /S'
  WriteRegDWORD HKCU "${UNINSTALL_KEY}" "EstimatedSize" ${SIZE_KB}
  WriteRegDWORD HKCU "${UNINSTALL_KEY}" "NoModify" 1
  WriteRegDWORD HKCU "${UNINSTALL_KEY}" "NoRepair" 1
SectionEnd

; Works, drafts and settings stay. The cache of installers is of no use to anybody.
Section Uninstall
  SetShellVarContext current
  !insertmacro RefuseWhileRunning
  SetOutPath "$TEMP"
  RMDir /r "$INSTDIR\resources"
  RMDir /r "${COMING}"
  RMDir /r "${LEAVING}"
  Delete "$INSTDIR\${NAME}.exe"
  Delete "$INSTDIR\${NOTICES}"
  Delete "$INSTDIR\Uninstall.exe"
  RMDir "$INSTDIR"
  RMDir /r "$APPDATA\${NAME}\app-updates"
  Delete "$SMPROGRAMS\${NAME}.lnk"
  Delete "$DESKTOP\${NAME}.lnk"
  DeleteRegKey HKCU "${UNINSTALL_KEY}"
  DeleteRegKey HKCU "${OWN_KEY}"
SectionEnd
