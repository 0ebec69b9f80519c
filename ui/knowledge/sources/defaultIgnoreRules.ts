/** What folders of a stack leave out until their rules are edited, in the form of a gitignore file. */
export const DEFAULT_IGNORE_RULES = `# Ignore patterns for Knowledge Stack
# These lines follow the rules of gitignore: https://git-scm.com/docs/gitignore

# Common files to ignore
.DS_Store
Thumbs.db
*.log
*.tmp
*~

# Development files
node_modules/
.git/
.env
.env.local
.env.*.local

# Build outputs
dist/
build/
out/

# IDE files
.vscode/
.idea/
*.swp
*.swo

# Common binary files
*.exe
*.dll
*.so
*.dylib

# Archives
*.zip
*.tar.gz
*.rar

# Image files
*.jpg
*.jpeg
*.png
*.gif
*.bmp
*.svg
*.ico
*.webp
*.tiff
*.tif

# Canvas files
*.canvas
.obsidian/

# System ignore files
.vornignore
.gitignore

# Add your custom patterns below:
`
