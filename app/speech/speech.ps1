# Speaks one line with the voices that Windows has. One JSON request on standard input, one JSON answer on standard output.
$ErrorActionPreference = 'Stop'
$utf8 = New-Object Text.UTF8Encoding $false

function Write-Answer($answer) {
  $bytes = $utf8.GetBytes((ConvertTo-Json -InputObject $answer -Compress -Depth 4))
  $out = [Console]::OpenStandardOutput()
  $out.Write($bytes, 0, $bytes.Length)
  $out.Flush()
}

try {
  $request = (New-Object IO.StreamReader ([Console]::OpenStandardInput(), $utf8)).ReadToEnd() | ConvertFrom-Json
  Add-Type -AssemblyName System.Speech
  $speaker = New-Object Speech.Synthesis.SpeechSynthesizer
  $installed = @($speaker.GetInstalledVoices() | Where-Object Enabled | ForEach-Object VoiceInfo)

  if ($request.action -eq 'voices') {
    $voices = @($installed | ForEach-Object { @{ id = $_.Name; name = $_.Name; language = $_.Culture.Name } })
    Write-Answer @{ voices = $voices }
    exit 0
  }

  if ($installed.Name -notcontains $request.voice) {
    Write-Answer @{ error = '系统没有这个音色，请在 Windows 设置中添加语音' }
    exit 0
  }
  $speaker.SelectVoice($request.voice)
  $speaker.Rate = $request.rate
  $speaker.Volume = $request.volume
  $audio = New-Object IO.MemoryStream
  $speaker.SetOutputToWaveStream($audio)
  $speaker.Speak($request.text)
  $speaker.SetOutputToNull()
  Write-Answer @{ audio = [Convert]::ToBase64String($audio.ToArray()); mimeType = 'audio/wav' }
} catch {
  Write-Answer @{ error = '系统配音失败' }
  exit 1
}
